import { useLayoutEffect } from 'react';
import { useIsForeground } from '../../../state/hooks/useIsForeground';
import { useStore } from '../../../state/hooks/useStore';
import { screenIsCovered } from '../../overlays/openOverlays';
import { useConversation, useThread, useThreadState } from '../threadContext';

/** Draws nothing. Tells the conversation that its newest message is seen, as long as the person can see it. */
export function ReadMark(): null {
  const { history } = useThread().conversation;
  const newestId = useConversation((open) => open.history.messages.at(-1)?.id);
  const idInView = useThreadState(({ newestInView }) => newestInView);
  const isForeground = useIsForeground();
  const isCovered = useStore(screenIsCovered);
  const isSeen = newestId !== undefined && newestId === idInView && isForeground && !isCovered;
  useLayoutEffect(() => history.see(isSeen ? newestId : null), [history, isSeen, newestId]);
  return null;
}
