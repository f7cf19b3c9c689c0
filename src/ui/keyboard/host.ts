import type { Cancel } from '../../platform/clock';

/** A text input's handle, compared by identity. */
export type InputHandle = object;

/** The system's on-screen keyboard and the focused field. */
export interface KeyboardHost {
  /**
   * Whether the app has to close the keyboard when it goes to the background, and restore the focus when it returns.
   * False if the system does so itself: a second restore would take the focus from elsewhere.
   */
  readonly needsRestore: boolean;
  /** 0 while closed, the negative covered height while open, and values between during the animation. */
  height(): number;
  onHeight(listener: () => void): Cancel;
  isVisible(): boolean;
  dismiss(): void;
  onShown(listener: (height: number) => void): Cancel;
  onHidden(listener: () => void): Cancel;
  focusedInput(): InputHandle | null;
  focus(input: InputHandle): void;
  blur(input: InputHandle): void;
}
