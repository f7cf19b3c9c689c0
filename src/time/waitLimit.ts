import type { Clock } from '../platform/clock';
import { createStore, type Readable } from '../state/store';

/** How long a screen waits for records of working time before it offers a retry. */
const SCHEDULE_LOAD_TIMEOUT_MS = 10_000;

export interface WaitLimit extends Readable<boolean> {
  /** `subject`: what the screen waits for; null: nothing. A new subject starts a new wait. */
  follow(subject: string | null): void;
  /** Starts the wait for the same subject over. */
  restart(): void;
}

/** Becomes true when the same subject has been awaited for too long. */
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
