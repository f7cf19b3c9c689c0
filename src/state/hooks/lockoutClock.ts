import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { useLatest } from './useLatest';

export const LOCKOUT_TICK_MS = 60_000;

/**
 * The time for a lockout's countdown text, read anew each minute. `onExpire` is called with each reading
 * after the end, never with the first: a phone whose clock is ahead would otherwise ask without a pause.
 */
export function useLockoutClock(lockedUntil: number | null | undefined, onExpire?: () => void): number {
  const [now, setNow] = useState(systemClock.now);
  const latestOnExpire = useLatest(onExpire);
  useEffect(() => {
    if (lockedUntil == null) return;
    setNow(systemClock.now());
    return systemClock.setTicker(LOCKOUT_TICK_MS, () => {
      const time = systemClock.now();
      setNow(time);
      if (time >= lockedUntil) latestOnExpire.current?.();
    });
  }, [lockedUntil, latestOnExpire]);
  return now;
}
