// Everything that lies over a screen at the moment.
import { useEffect } from 'react';
import { createListeners } from '../../platform/listeners';
import { useLatest } from '../../state/hooks/useLatest';
import { createStore, type Readable } from '../../state/store';

const closings = createListeners<void>();
const covers = createStore(0);

/** So that somebody who is led elsewhere sees where. */
export const closeOverlays = (): void => closings.call();

/** Whether something lies over the screen, so that the person doesn't see what comes there. */
export const screenIsCovered: Readable<boolean> = {
  get: () => covers.get() > 0,
  subscribe: covers.subscribe,
};

/** For whatever hides the screen beneath, as long as it is open. */
export function useCoversScreen(): void {
  useEffect(() => {
    covers.set(covers.get() + 1);
    return () => covers.set(covers.get() - 1);
  }, []);
}

/** For each window and overlay, as long as it is open. */
export function useOpenOverlay(close: () => void): void {
  useCoversScreen();
  const latest = useLatest(close);
  useEffect(() => closings.add(() => latest.current()), [latest]);
}
