import type { Clock } from '../platform/clock';

/** After so long without a press the next one begins another run. */
const PAUSE_MS = 20_000;

/** Says something at the first of several presses in a row, and nothing at the others. */
export function oncePerRun(clock: Pick<Clock, 'monotonic'>, say: () => void): () => void {
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const now = clock.monotonic();
    if (now - last > PAUSE_MS) say();
    last = now;
  };
}
