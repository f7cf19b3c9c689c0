import type { Clock } from '../platform/clock';
import { createStore, type Readable } from '../state/store';

/** How long an answer about working time is waited for. */
const SCHEDULE_LOAD_TIMEOUT_MS = 10_000;

export interface WaitLimit extends Readable<boolean> {
  /** What is awaited now, null for nothing; another subject is another wait. */
  follow(subject: string | null): void;
  /** Waits as long again for the same thing. */
  restart(): void;
}

/** True once the same thing has been awaited for too long. */
export function createWaitLimit(clock: Pick<Clock, 'setTimer'>, ms = SCHEDULE_LOAD_TIMEOUT_MS): WaitLimit {
  const late = createStore(false);
  let awaited: string | null = null;
  let cancel = () => {};
  const restart = () => {
    cancel();
    cancel = awaited === null ? () => {} : clock.setTimer(ms, () => late.set(true));
    late.set(false);
  };
  return {
    get: late.get,
    subscribe: late.subscribe,
    follow(subject) {
      if (subject === awaited) return;
      awaited = subject;
      restart();
    },
    restart,
  };
}
