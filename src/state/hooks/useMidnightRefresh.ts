import { useSyncExternalStore } from 'react';
import { appState } from '../../platform/appState';
import { type Cancel, systemClock } from '../../platform/clock';
import { msUntilNextLocalMidnight, startOfDay } from '../../vocabulary/dates/calendar';

/** Timers may run a little early, and clocks are set back. */
const AFTER_MIDNIGHT_MS = 1000;

const today = () => startOfDay(systemClock.now());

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
  // Timers sleep with the phone.
  const off = appState.onChange((state) => {
    if (state === 'active') refresh();
  });
  return () => {
    cancel();
    off();
  };
}

/** The local midnight that began today; draws again when a new day begins. */
export const useMidnightRefresh = (): number => useSyncExternalStore(onNewDay, today);
