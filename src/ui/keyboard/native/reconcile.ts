// Compares what the keyboard controller, the toolkit and the window report about the keyboard. Heights are in layout
// units; the controller's is 0 while the keyboard is closed and negative while it is open.

/** The event that started a pair of samples. */
export type KeyboardEdge = 'resume' | 'hide' | 'show';

export type ReconcileSamples = {
  readonly edge: KeyboardEdge;
  readonly before: number;
  readonly after: number;
  readonly measuredBefore: boolean;
  readonly measuredAfter: boolean;
  /** The keyboard's height according to the window; negative or absent if it can't be measured. */
  readonly imeBefore?: number;
  readonly imeAfter?: number;
};

export type ReconcileAction =
  /** The readings are still changing. */
  | 'wait'
  /** The controller reports an open keyboard, but it is closed. */
  | 'zero'
  /** The window shows a keyboard that the controller doesn't report. */
  | 'lift'
  /** After a resume, the toolkit reports a keyboard that isn't there. */
  | 'dismiss'
  | 'none';

const THRESHOLD = 0.5;

/** Whether a height, or a difference of heights, is more than rounding. */
export const counts = (height: number): boolean => Math.abs(height) >= THRESHOLD;

export function keyboardReconcileAction(samples: ReconcileSamples): ReconcileAction {
  const { edge, before, after, measuredBefore, measuredAfter, imeBefore = -1, imeAfter = -1 } = samples;
  if (counts(after - before) || measuredBefore !== measuredAfter) return 'wait';
  if (imeBefore < 0 || imeAfter < 0) {
    if (edge === 'show') return 'none';
    if (!measuredAfter && counts(after)) return 'zero';
    return measuredAfter && !counts(after) && edge === 'resume' ? 'dismiss' : 'none';
  }
  if (counts(imeAfter - imeBefore)) return 'wait';
  if (counts(imeAfter) === counts(after)) return 'none';
  return counts(after) ? 'zero' : 'lift';
}
