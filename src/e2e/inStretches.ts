import type { Clock } from '../platform/clock';
import { nextTask } from '../platform/nextTask';

export type Pacing = Pick<Clock, 'monotonic'>;

/** The screen still feels smooth when the thread is busy this long. */
const STRETCH_MS = 8;

/** Goes through long work in short stretches, with time for everything else between them; gives what it returns. */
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
