// For a native app only; here, `keyguard` is null. Browsers never show a page over the lock screen. `IdleDetector`
// could tell whether the phone is locked, but nothing would follow from it.

/** What the phone's lock screen and window system know. */
export interface Keyguard {
  isLocked(): boolean;
  onChange(listener: (locked: boolean) => void): () => void;
  moveToBack(clearShowWhenLocked: boolean): void;
  setShowWhenLocked?(show: boolean): void;
  /** The keyboard's height in layout units; negative when it can't be measured. */
  imeHeight?(): Promise<number>;
}

export const keyguard: Keyguard | null = null as Keyguard | null;
