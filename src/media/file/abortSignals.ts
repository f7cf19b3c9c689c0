import type { Clock } from '../../platform/clock';

/** A transfer without progress for this long is given up: its connection may have died without an error. */
const STALL_MS = 30_000;

/** Aborts as soon as one of the signals does. Safari has `AbortSignal.any` only from 17.4 on, Chrome from 116 on. */
export function firstAbort(...signals: readonly AbortSignal[]): AbortSignal {
  const first = new AbortController();
  for (const signal of signals) {
    const follow = () => first.abort(signal.reason);
    if (signal.aborted) follow();
    else signal.addEventListener('abort', follow, { signal: first.signal });
  }
  return first.signal;
}

interface StallWatch {
  /** Aborts with the caller's signal, or when the transfer stalls. */
  readonly signal: AbortSignal;
  /** Tells of progress, which restarts the timeout. */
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
    signal: signal ? firstAbort(signal, ending.signal) : ending.signal,
    moved,
    end: () => cancel(),
  };
}

/** Rejects as soon as the signal aborts, without waiting for `answer`. */
export function unlessAborted<T>(answer: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return answer;
  return new Promise((resolve, reject) => {
    const leave = () => reject(signal.reason);
    if (signal.aborted) leave();
    signal.addEventListener('abort', leave, { once: true });
    answer.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave));
  });
}
