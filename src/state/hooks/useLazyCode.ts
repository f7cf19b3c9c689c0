import { useEffect } from 'react';
import { systemClock } from '../../platform/clock';
import type { LazyCode } from '../lazyCode';
import { useStore } from './useStore';

/** How long to wait before the next attempt, so that attempts don't crowd a bad connection. */
const AGAIN_MS = 5000;

/** The code of a `lazyCode`, for parts that can't show a failed download: it is loaded again until it comes. */
export function useLazyCode<T>(from: LazyCode<T>, isNeeded = true): T | undefined {
  const now = useStore(from);
  useEffect(() => {
    if (!isNeeded || now.code) return;
    if (!now.failed) return void from.load();
    return systemClock.setTimer(AGAIN_MS, () => void from.load());
  }, [from, isNeeded, now]);
  return now.code;
}
