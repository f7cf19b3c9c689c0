import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';

/** The current time, updated each second until `untilMs` has passed; for the countdown to the next attempt. */
export function useDirectClock(untilMs: number | null): number {
  const [now, setNow] = useState(systemClock.now);
  useEffect(() => {
    if (untilMs === null) return;
    setNow(systemClock.now());
    const stop = systemClock.setTicker(1000, () => {
      const time = systemClock.now();
      setNow(time);
      if (time >= untilMs) stop();
    });
    return stop;
  }, [untilMs]);
  return now;
}
