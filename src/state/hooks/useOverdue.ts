import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';

/** Most waits are over by then. A spinner would only flash, or move what is around it. */
const SPINNER_AFTER_MS = 500;

/** Whether `waiting` has been true for longer than `ms`; if left out, for long enough to show a spinner. */
export function useOverdue(waiting: boolean, ms = SPINNER_AFTER_MS): boolean {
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
