import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { useStore } from '../../state/hooks/useStore';
import { createInFlight, type Flight, type InFlight } from '../../time/inFlight';
import type { TimeGateway } from '../../time/timeGateway';

/** One write of a row or a form, given up when it goes. Another `key` needs another component. */
export function useInFlight(
  gateway: Pick<TimeGateway, 'claimCommunityError'>,
  frameType: string,
  key?: string,
): readonly [Flight, InFlight] {
  const [flight] = useState(() => createInFlight(gateway, systemClock, frameType, key));
  useEffect(() => flight.dispose, [flight]);
  return [useStore(flight), flight];
}
