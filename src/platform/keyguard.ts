// For a native app only: in a browser there is no access to the lock screen, and `keyguard` is null.
/** What the phone's lock screen and window system know. */
export interface Keyguard {
  isLocked(): boolean;
  onChange(listener: (locked: boolean) => void): () => void;
  moveToBack(clearShowWhenLocked: boolean): void;
  setShowWhenLocked?(show: boolean): void;
  /** The keyboard's height in layout units; negative when it can't be measured. */
  imeHeight?(): Promise<number>;
}

/** A page never shows over a lock screen, and never learns of one. */
export const keyguard: Keyguard | null = null as Keyguard | null;
