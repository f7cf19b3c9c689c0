import type { Clock } from '../platform/clock';
import { nextTask } from '../platform/nextTask';

export type Pacing = Pick<Clock, 'monotonic'>;

/** Longest stretch of work without a pause; the screen still feels smooth. */
const STRETCH_MS = 8;

/** Runs long work in short stretches, so that other tasks run between them; returns its result. */
export async function inStretches<T>(steps: Generator<void, T>, clock: Pacing): Promise<T> {
  let start = clock.monotonic();
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    if (clock.monotonic() - start < STRETCH_MS) continue;
    await nextTask();
    start = clock.monotonic();
  }
}
