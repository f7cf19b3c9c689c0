import { type Clock, timerDelay } from '../clock';

interface Entry {
  at: number;
  /** Null for a timer, the period for a ticker. */
  every: number | null;
  fn: () => void;
}

export interface FakeClock extends Clock {
  /** Lets time pass; promises settle before, between and after the timers that come due. */
  advance(ms: number): Promise<void>;
  /** Moves the wall clock without running any timer, as when someone sets the phone's time. */
  setNow(now: number): void;
  /** Timers and tickers still waiting. */
  readonly pending: number;
}

// Waits for a whole turn of the event loop, so that chains of promises of any length have settled. `setImmediate` is
// read once, before a test may replace it by a fake timer.
const immediate = typeof setImmediate === 'function' ? setImmediate : null;
const settle = () =>
  new Promise<void>((resolve) => {
    if (immediate) {
      immediate(() => resolve());
      return;
    }
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });

/** With `perReading`, time moves on by so much each time it is read, as it does while code runs. */
export function createFakeClock(start = Date.UTC(2026, 0, 5, 9, 0), perReading = 0): FakeClock {
  let elapsed = 0;
  let epoch = start;
  // Insertion order decides between timers of the same moment.
  const entries = new Set<Entry>();

  const add = (ms: number, every: boolean, fn: () => void) => {
    const delay = timerDelay(ms);
    if (delay === null) return () => {};
    const entry: Entry = { at: elapsed + delay, every: every ? Math.max(delay, 1) : null, fn };
    entries.add(entry);
    return () => {
      entries.delete(entry);
    };
  };

  const read = () => {
    elapsed += perReading;
    return elapsed;
  };

  const nextDue = (until: number) => {
    let next: Entry | null = null;
    for (const entry of entries) {
      if (entry.at <= until && (next === null || entry.at < next.at)) next = entry;
    }
    return next;
  };

  return {
    now: () => epoch + read(),
    monotonic: read,
    setTimer: (ms, fn) => add(ms, false, fn),
    setTicker: (ms, fn) => add(ms, true, fn),
    post: (fn) => queueMicrotask(fn),
    async advance(ms) {
      const until = elapsed + ms;
      await settle();
      for (let entry = nextDue(until); entry; entry = nextDue(until)) {
        elapsed = Math.max(elapsed, entry.at);
        entries.delete(entry);
        if (entry.every !== null) {
          entry.at += entry.every;
          entries.add(entry);
        }
        entry.fn();
        await settle();
      }
      elapsed = Math.max(elapsed, until);
    },
    setNow(now) {
      epoch = now - elapsed;
    },
    get pending() {
      return entries.size;
    },
  };
}
