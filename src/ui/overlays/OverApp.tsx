import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react';
import { useStore } from '../../state/hooks/useStore';
import { createStore } from '../../state/store';

const InFront = createContext(false);
const appIsCovered = createStore(false);

/** For a call, which lies over the app with all its windows. */
export function OverApp({ children }: { readonly children: ReactNode }) {
  useLayoutEffect(() => {
    appIsCovered.set(true);
    return () => appIsCovered.set(false);
  }, []);
  return <InFront value={true}>{children}</InFront>;
}

/**
 * Whether a window may be there: one of the app that would open now, say after a picture was chosen, waits until
 * nothing lies over the app. One that was open stays as it is.
 */
export function useMayOpen(): boolean {
  const inFront = useContext(InFront);
  const free = !useStore(appIsCovered) || inFront;
  const [opened, setOpened] = useState(free);
  if (free && !opened) setOpened(true);
  return opened || free;
}
