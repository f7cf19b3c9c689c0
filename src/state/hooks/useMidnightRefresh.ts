import { appState } from '../../platform/appState';
import { type Cancel, systemClock } from '../../platform/clock';
import { msUntilNextLocalMidnight, startOfDay } from '../../vocabulary/dates/calendar';
import { useStore } from './useStore';

/** How long after midnight the new day is read: timers may run a little early, and clocks are set back. */
const AFTER_MIDNIGHT_MS = 1000;

function onNewDay(changed: () => void): Cancel {
  let cancel: Cancel = () => {};
  const arm = () => {
    cancel();
    cancel = systemClock.setTimer(msUntilNextLocalMidnight(systemClock.now()) + AFTER_MIDNIGHT_MS, refresh);
  };
  const refresh = () => {
    arm();
    changed();
  };
  arm();
  // Timers stand still while the phone sleeps.
  const off = appState.onChange((state) => {
    if (state === 'active') refresh();
  });
  return () => {
    cancel();
    off();
  };
}

const day = { get: () => startOfDay(systemClock.now()), subscribe: onNewDay };

/** The local midnight that began today; draws again when a new day begins. */
export const useMidnightRefresh = (): number => useStore(day);
