import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';

/** Whether `waiting` has been true for longer than `ms`. */
export function useOverdue(waiting: boolean, ms: number): boolean {
  const [late, setLate] = useState(false);
  useEffect(() => {
    if (!waiting) return;
    const cancel = systemClock.setTimer(ms, () => setLate(true));
    return () => {
      cancel();
      setLate(false);
    };
  }, [waiting, ms]);
  return waiting && late;
}
