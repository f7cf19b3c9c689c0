import { useLayoutEffect } from 'react';
import { useAskAgain } from '../../../state/hooks/useAskAgain';
import { useStore } from '../../../state/hooks/useStore';
import type { Conversation } from '../conversation';

/** Keeps a conversation active and loaded for as long as its messages are on the screen. */
export function useThreadLifecycle({ history, subscribe }: Conversation) {
  // Before the jump to a landing target, which clears it.
  useLayoutEffect(() => {
    history.setActive(true);
    // That jump loads the history around it.
    if (history.landOnId === undefined || !history.jumpTo) history.request();
    return () => history.setActive(false);
  }, [history]);

  const isLoaded = useStore({ get: () => history.isLoaded, subscribe });
  return useAskAgain(history, isLoaded, () => history.request());
}
