import { useEffect, useState } from 'react';
import { type Cancel, systemClock } from '../../../platform/clock';
import { MINUTE_MS } from '../../../vocabulary/dates/calendar';

/** Timers may fire slightly early. */
const AFTER_MS = 50;

/** The current time, updated exactly as the minute changes: people compare it with their own clock. */
export function useFullMinute(): number {
  const [now, setNow] = useState(systemClock.now);
  useEffect(() => {
    let cancel: Cancel = () => {};
    const wait = () => {
      const left = MINUTE_MS - (systemClock.now() % MINUTE_MS);
      cancel = systemClock.setTimer(left + AFTER_MS, () => {
        setNow(systemClock.now());
        wait();
      });
    };
    wait();
    return () => cancel();
  }, []);
  return now;
}
