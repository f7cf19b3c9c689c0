import { useEffect, useRef, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { useStore } from '../../state/hooks/useStore';
import { createInFlight, type Flight, type InFlight } from '../../time/inFlight';
import type { RefusedAsks } from '../../time/timeGateway';

/** One write of a row or a form, given up when it goes. Another `key` needs another component. */
export function useInFlight(
  gateway: RefusedAsks,
  frameType: string,
  key?: string,
): readonly [Flight, InFlight] {
  const isShown = useRef(false);
  const [flight] = useState((): InFlight => {
    const own = createInFlight(gateway, systemClock, frameType, key);
    // A question may outlive its row. A refusal that nobody would read there is then told like any other.
    return { ...own, start: () => void (isShown.current && own.start()) };
  });
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      flight.dispose();
    };
  }, [flight]);
  return [useStore(flight), flight];
}
