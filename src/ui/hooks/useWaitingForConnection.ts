import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { WAITING_FOR_CONNECTION_MS } from '../../vocabulary/timing';
import { useIsForeground } from './useIsForeground';

/** Whether the app, in the foreground, has been without a connection for long enough to say so. */
export function useWaitingForConnection(connected: boolean): boolean {
  const waits = useIsForeground() && !connected;
  const [late, setLate] = useState(false);
  useEffect(() => {
    if (!waits) return;
    const cancel = systemClock.setTimer(WAITING_FOR_CONNECTION_MS, () => setLate(true));
    return () => {
      cancel();
      setLate(false);
    };
  }, [waits]);
  return waits && late;
}
