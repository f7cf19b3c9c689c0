import type { Clock } from '../../platform/clock';

/** A line that died without a word looks like a slow one until this long has brought nothing. */
const STALL_MS = 30_000;

export interface StallWatch {
  /** Aborted with the caller's own, or when the time runs out. */
  readonly signal: AbortSignal;
  /** Something has come: the time for the next thing begins anew. */
  moved(nextWithinMs?: number): void;
  end(): void;
}

export function watchForStall(clock: Clock, signal?: AbortSignal): StallWatch {
  const ending = new AbortController();
  let cancel = () => {};
  const moved = (nextWithinMs = STALL_MS) => {
    cancel();
    cancel = clock.setTimer(nextWithinMs, () => ending.abort(new Error('The line stands still')));
  };
  moved();
  return {
    signal: signal ? AbortSignal.any([signal, ending.signal]) : ending.signal,
    moved,
    end: () => cancel(),
  };
}

/** Rejects with the signal's reason when it is aborted meanwhile. */
export function pause(clock: Clock, ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const leave = () => {
      cancel();
      reject(signal?.reason);
    };
    const cancel = clock.setTimer(ms, () => {
      signal?.removeEventListener('abort', leave);
      resolve();
    });
    if (signal?.aborted) leave();
    else signal?.addEventListener('abort', leave, { once: true });
  });
}

/** Rejects at once when the signal is aborted, whatever the answer is still waiting for. */
export function unlessAborted<T>(answer: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return answer;
  return new Promise((resolve, reject) => {
    const leave = () => reject(signal.reason);
    if (signal.aborted) leave();
    signal.addEventListener('abort', leave, { once: true });
    answer.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave));
  });
}
