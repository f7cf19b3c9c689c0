import { useEffect, useRef, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { useStore } from '../../state/hooks/useStore';
import { createInFlight, type Flight, type InFlight, type PressGateway } from '../../time/inFlight';

/** What fails and goes with its row before this hasn't been read. */
const READ_MS = 3000;

/** What is pressed on a row or in a form. It may outlive both: a question is still open, or the page was left. */
export function useInFlight(gateway: PressGateway): readonly [Flight, InFlight] {
  const [flight] = useState(() => createInFlight(gateway, systemClock));
  const shown = useStore(flight);
  const { error } = shown;
  const failedAt = useRef(0);
  useEffect(() => {
    if (error !== null) failedAt.current = systemClock.now();
  }, [error]);
  useEffect(() => {
    const hide = flight.show();
    return () => {
      hide();
      const left = flight.get().error;
      if (left !== null && systemClock.now() - failedAt.current < READ_MS)
        gateway.communities.tellError(left);
    };
  }, [flight, gateway]);
  return [shown, flight];
}
