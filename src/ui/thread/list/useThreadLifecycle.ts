import { useEffect, useLayoutEffect } from 'react';
import { useAskAgain } from '../../../state/hooks/useAskAgain';
import { useIsForeground } from '../../../state/hooks/useIsForeground';
import { useStore } from '../../../state/hooks/useStore';
import type { Conversation } from '../conversation';

/** Keeps a conversation active, loaded and read for as long as its messages are on the screen. */
export function useThreadLifecycle({ history, subscribe }: Conversation) {
  // Before the jump to a landing target, which clears it.
  useLayoutEffect(() => {
    history.setActive(true);
    // That jump loads the history around it.
    if (history.landOnId === undefined || !history.jumpTo) history.request();
    history.markRead();
    return () => {
      history.setActive(false);
      // What arrived meanwhile was seen.
      history.markRead();
    };
  }, [history]);

  const isLoaded = useStore({ get: () => history.isLoaded, subscribe });
  const wait = useAskAgain(history, isLoaded, () => history.request());

  // A list that came anew is told of anew, though it may end in the same message.
  const messages = useStore({ get: () => history.messages, subscribe });
  const foreground = useIsForeground();
  useEffect(() => {
    const newest = messages.at(-1)?.ts ?? 0;
    if (foreground && newest > 0) history.sendRead(newest);
  }, [history, messages, foreground]);
  return wait;
}
