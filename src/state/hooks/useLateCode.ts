import { useEffect } from 'react';
import { systemClock } from '../../platform/clock';
import type { LateCode } from '../lateCode';
import { useStore } from './useStore';

/** Long enough not to be in the way of a bad line. */
const AGAIN_MS = 5000;

/** Late code for what has no place to say that it failed to load: as long as it is needed, it is asked for again. */
export function useLateCode<T>(from: LateCode<T>, isNeeded = true): T | undefined {
  const now = useStore(from);
  useEffect(() => {
    if (!isNeeded || now.code) return;
    if (!now.failed) return void from.load();
    return systemClock.setTimer(AGAIN_MS, () => void from.load());
  }, [from, isNeeded, now]);
  return now.code;
}
