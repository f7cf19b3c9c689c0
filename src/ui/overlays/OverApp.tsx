import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react';
import { useStore } from '../../state/hooks/useStore';
import { createStore } from '../../state/store';

const InFront = createContext(false);
const appIsCovered = createStore(false);

/** Surrounds a call that is shown in front of the app and all its windows. */
export function OverApp({ children }: { readonly children: ReactNode }) {
  useLayoutEffect(() => {
    appIsCovered.set(true);
    return () => appIsCovered.set(false);
  }, []);
  return <InFront value={true}>{children}</InFront>;
}

/**
 * Whether a window may be shown. One that would open beneath a call, for instance after a picture was chosen, waits for
 * the call to leave the front; one that is already open stays.
 */
export function useMayOpen(): boolean {
  const inFront = useContext(InFront);
  const free = !useStore(appIsCovered) || inFront;
  const [opened, setOpened] = useState(free);
  if (free && !opened) setOpened(true);
  return opened || free;
}
