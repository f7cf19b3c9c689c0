import type { Cancel } from '../../platform/clock';

/** A text input's handle, compared by identity. */
export type InputHandle = object;

/** What the system tells about its on-screen keyboard and the focused field. */
export interface KeyboardHost {
  /**
   * Whether the app has to close the keyboard and give the focus back when it leaves and returns. Where the
   * system does so itself, doing it again would take the focus from somebody who only looked away.
   */
  readonly needsRestore: boolean;
  /** 0 while closed, minus the covered height while open, and the values between while it moves. */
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
