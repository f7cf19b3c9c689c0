import { useEffect, useState } from 'react';
import { type Cancel, systemClock } from '../../../platform/clock';
import { MINUTE_MS } from '../../../vocabulary/dates/calendar';

/** Timers may run a little early. */
const AFTER_MS = 50;

/** The time, for clocks that people compare with their own: it moves as the minute does. */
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
