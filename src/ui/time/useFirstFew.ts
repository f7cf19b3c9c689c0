import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';

/**
 * Shows the first few of a long list, and the rest at the person's wish: otherwise the page below it would be out of
 * reach. What is then shown grows a few at a time, so that the screen moves meanwhile.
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
