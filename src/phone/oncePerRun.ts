import type { Clock } from '../platform/clock';

/** After a pause of this length, the next press begins a new run. */
const PAUSE_MS = 20_000;

/** Calls `say` at the first of several presses in a row, and not at the others. */
export function oncePerRun(clock: Pick<Clock, 'monotonic'>, say: () => void): () => void {
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const now = clock.monotonic();
    if (now - last > PAUSE_MS) say();
    last = now;
  };
}
