// Decides whether what the keyboard controller, the toolkit and the window say about the keyboard agrees.
// Heights are in layout units; the controller's is 0 while the keyboard is closed and negative while open.

/** What started a pair of samples. */
export type KeyboardEdge = 'resume' | 'hide' | 'show';

export type ReconcileSamples = {
  readonly edge: KeyboardEdge;
  readonly before: number;
  readonly after: number;
  readonly measuredBefore: boolean;
  readonly measuredAfter: boolean;
  /** The window's own heights; negative or absent when they can't be measured. */
  readonly imeBefore?: number;
  readonly imeAfter?: number;
};

export type ReconcileAction =
  /** The readings were still moving. */
  | 'wait'
  /** The controller shows a keyboard that is closed. */
  | 'zero'
  /** The window shows a keyboard that the controller misses. */
  | 'lift'
  /** After a resume, the toolkit believes in a keyboard that is not there. */
  | 'dismiss'
  | 'none';

const THRESHOLD = 0.5;

/** Whether a height, or the difference of two, counts. */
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
