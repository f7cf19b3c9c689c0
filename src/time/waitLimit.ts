import type { Clock } from '../platform/clock';
import { createStore } from '../state/store';

/** How long a screen waits for records of working time before it offers a retry. */
const PATIENCE_MS = 10_000;

/** Becomes true when a screen has waited for too long. */
export function createWaitLimit(clock: Pick<Clock, 'setTimer'>, isWaiting: () => boolean) {
  const late = createStore(false);
  let waits = false;
  let cancel = () => {};
  const restart = () => {
    cancel();
    cancel = waits ? clock.setTimer(PATIENCE_MS, () => late.set(true)) : () => {};
    late.set(false);
  };
  const set = (next: boolean) => {
    if (next === waits) return;
    waits = next;
    restart();
  };
  return {
    get: late.get,
    subscribe: late.subscribe,
    follow: () => set(isWaiting()),
    stop: () => set(false),
    /** Starts the wait over. */
    restart,
  };
}
