import { type RefObject, useLayoutEffect } from 'react';
import { useAskAgain } from '../../../state/hooks/useAskAgain';
import { useStore } from '../../../state/hooks/useStore';
import type { Conversation } from '../conversation';
import type { BottomListHandle } from './BottomList';

/** Keeps a conversation active and loaded for as long as its messages are on the screen. */
export function useThreadLifecycle(
  { history, subscribe }: Conversation,
  list: RefObject<BottomListHandle | null>,
) {
  // Has to run before the effect that jumps to `landOnId`, which clears it.
  useLayoutEffect(() => {
    history.setActive(true, () => list.current?.isAtEnd() === false);
    // A jump to `landOnId` loads the messages around it.
    if (history.landOnId === undefined || !history.jumpTo) history.request();
    return () => history.setActive(false);
  }, [history, list]);

  const isLoaded = useStore({ get: () => history.isLoaded, subscribe });
  return useAskAgain(history, isLoaded, () => history.request());
}
