import { nextTask } from '../nextTask';

// What stores and files have under way, so that it can be waited for as a whole.
const pending = new Set<Promise<unknown>>();

export function notePending<T>(work: Promise<T>): Promise<T> {
  const done = () => void pending.delete(work);
  pending.add(work);
  work.then(done, done);
  return work;
}

type Work = readonly Promise<unknown>[];

export const pendingNow = (): Work => [...pending];

/** Resolves when nothing but `others` is under way any more, not even what followed on the work before it. */
export async function pendingDone(others: Work = []): Promise<void> {
  const left = () => pendingNow().filter((work) => !others.includes(work));
  do {
    await Promise.allSettled(left());
    await nextTask();
  } while (left().length > 0);
}
