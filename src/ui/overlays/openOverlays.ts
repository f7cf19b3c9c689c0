// Keeps track of all that is open above a screen.
import { useEffect } from 'react';
import { createListeners } from '../../platform/listeners';
import { useLatest } from '../../state/hooks/useLatest';
import { createStore, type Readable } from '../../state/store';

const closings = createListeners<void>();
const covers = createStore(0);

/** Closes everything above the screen, so that the person sees a screen opened from elsewhere. */
export const closeOverlays = (): void => closings.call();

/** Whether something covers the screen, so that the person doesn't see what is new on it. */
export const screenIsCovered: Readable<boolean> = {
  get: () => covers.get() > 0,
  subscribe: covers.subscribe,
};

/** For everything that hides the screen beneath while mounted. */
export function useCoversScreen(): void {
  useEffect(() => {
    covers.set(covers.get() + 1);
    return () => covers.set(covers.get() - 1);
  }, []);
}

/** For each window and overlay; `closeOverlays` calls `close`. */
export function useOpenOverlay(close: () => void): void {
  useCoversScreen();
  const latest = useLatest(close);
  useEffect(() => closings.add(() => latest.current()), [latest]);
}
