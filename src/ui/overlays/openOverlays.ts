// Everything that lies over a screen at the moment, so that somebody who is led elsewhere sees where.
import { useEffect } from 'react';
import { createListeners } from '../../platform/listeners';
import { useLatest } from '../../state/hooks/useLatest';

const closings = createListeners<void>();

export const closeOverlays = (): void => closings.call();

/** For each window and overlay, as long as it is open. */
export function useOpenOverlay(close: () => void): void {
  const latest = useLatest(close);
  useEffect(() => closings.add(() => latest.current()), [latest]);
}
