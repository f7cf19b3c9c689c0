export type Cancel = () => void;

export interface Clock {
  /** Milliseconds since the Unix epoch. */
  now(): number;
  /** Milliseconds that only ever grow, for measuring spans; the starting point means nothing. */
  monotonic(): number;
  /** Runs `fn` once. A delay that is not a finite number never comes. */
  setTimer(ms: number, fn: () => void): Cancel;
  /** Runs `fn` again and again, first after one whole period. */
  setTicker(ms: number, fn: () => void): Cancel;
  /** Runs `fn` after the current call, before the next timer or socket event. */
  post(fn: () => void): void;
}

// Timers hold the delay in 32 signed bits; a longer one would fire at once.
const MAX_DELAY_MS = 2 ** 31 - 1;

/** The delay a timer really takes, or null when it must never fire. */
export function timerDelay(ms: number): number | null {
  return Number.isFinite(ms) ? Math.min(Math.max(ms, 0), MAX_DELAY_MS) : null;
}

const never: Cancel = () => {};

export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  setTimer(ms, fn) {
    const delay = timerDelay(ms);
    if (delay === null) return never;
    const id = setTimeout(fn, delay);
    return () => clearTimeout(id);
  },
  setTicker(ms, fn) {
    const delay = timerDelay(ms);
    if (delay === null) return never;
    const id = setInterval(fn, delay);
    return () => clearInterval(id);
  },
  post: (fn) => queueMicrotask(fn),
};

/** Waits; rejects with the signal's reason if it aborts meanwhile. */
export function pause(clock: Pick<Clock, 'setTimer'>, ms: number, signal?: AbortSignal): Promise<void> {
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
