import { nextTask } from './nextTask';

// What stores and files have under way, so that it can be waited for as a whole.
const pending = new Set<Promise<unknown>>();

export function notePending<T>(work: Promise<T>): Promise<T> {
  const done = () => void pending.delete(work);
  pending.add(work);
  work.then(done, done);
  return work;
}

/** Resolves when nothing is under way any more, not even what followed on the work before it. */
export async function pendingDone(): Promise<void> {
  do {
    await Promise.allSettled(pending);
    await nextTask();
  } while (pending.size > 0);
}
