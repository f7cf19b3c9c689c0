import type { Clock } from '../platform/clock';
import { createStore } from '../state/store';

/** How long a screen waits for records of working time before it offers a retry. */
const PATIENCE_MS = 10_000;

/** Becomes true when a screen has waited for too long. */
export function createWaitLimit(clock: Pick<Clock, 'setTimer'>) {
  const late = createStore(false);
  let isWaiting = false;
  let cancel = () => {};
  const restart = () => {
    cancel();
    cancel = isWaiting ? clock.setTimer(PATIENCE_MS, () => late.set(true)) : () => {};
    late.set(false);
  };
  return {
    get: late.get,
    subscribe: late.subscribe,
    follow(waits: boolean) {
      if (waits === isWaiting) return;
      isWaiting = waits;
      restart();
    },
    /** Starts the wait over. */
    restart,
  };
}
