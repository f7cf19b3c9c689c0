import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { MINUTE_MS } from '../../vocabulary/dates/calendar';

/** The time, for texts such as "Last seen 5m ago"; draws again each minute. */
export function useMinute(): number {
  const [now, setNow] = useState(systemClock.now);
  useEffect(() => systemClock.setTicker(MINUTE_MS, () => setNow(systemClock.now())), []);
  return now;
}
