import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';

/**
 * Shows the first few entries of a long list, and the rest on request, so that the page below stays in reach. The rest
 * appears a few at a time, to keep the screen responsive.
 */
export function useFirstFew(
  total: number,
  few: number,
): { readonly count: number; readonly showAll: (() => void) | null } {
  const [isAll, setAll] = useState(false);
  const [count, setCount] = useState(few);
  useEffect(() => {
    if (!isAll || count >= total) return;
    return systemClock.setTimer(0, () => setCount(count + few));
  }, [isAll, count, total, few]);
  return { count, showAll: isAll || total <= few ? null : () => setAll(true) };
}
