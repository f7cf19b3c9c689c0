import { useEffect, useRef, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { useStore } from '../../state/hooks/useStore';
import { createInFlight, type Flight, type InFlight, type PressGateway } from '../../time/inFlight';

/** An error that disappears with its row sooner than this counts as unread and becomes a notice. */
const READ_MS = 3000;

/** Follows the presses of a row or form, even after it has gone: a dialog was still open, or the page was left. */
export function useInFlight(gateway: PressGateway): readonly [Flight, InFlight] {
  const [flight] = useState(() => createInFlight(gateway, systemClock));
  const shown = useStore(flight);
  const { error } = shown;
  const failedAt = useRef(0);
  useEffect(() => {
    // An error is unread until it shows. One that arrives together with the list that removes its row never does.
    failedAt.current = error === null ? Number.POSITIVE_INFINITY : systemClock.now();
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
