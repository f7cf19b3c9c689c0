import { useState } from 'react';
import { appState } from '../../platform/appState';
import { systemClock } from '../../platform/clock';
import { MINUTE_MS } from '../../vocabulary/dates/calendar';
import { useStore } from './useStore';

/** The current time as a store, at most a minute old whenever it is read. */
function createMinute() {
  let read = systemClock.now();
  return {
    get() {
      const now = systemClock.now();
      if (now < read || now - read >= MINUTE_MS) read = now;
      return read;
    },
    subscribe(changed: () => void) {
      const stop = systemClock.setTicker(MINUTE_MS, () => {
        read = systemClock.now();
        changed();
      });
      // The ticker stands still while the phone sleeps.
      const off = appState.onChange(changed);
      return () => {
        stop();
        off();
      };
    },
  };
}

/** The time, for texts such as "Last seen 5m ago"; draws again each minute. */
export const useMinute = (): number => useStore(useState(createMinute)[0]);
