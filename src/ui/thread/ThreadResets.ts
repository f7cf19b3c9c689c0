import { useEffect } from 'react';
import { patch } from '../../state/store';
import { pendingNonceOf } from '../../vocabulary/chat/pendingRows';
import { systemKeyboard } from '../keyboard/systemKeyboard';
import type { ThreadMessage } from './conversation';
import { isGoneFromWindow } from './list/loadedWindow';
import { closeComposerPanels, useConversation, useConversationFields, useThread } from './threadContext';

const NOTHING: ReadonlySet<string> = new Set();

/**
 * Draws nothing. Closes sheets and ends replies, edits and selections once their message is gone or the person may no
 * longer do this.
 */
export function ThreadResets() {
  const thread = useThread();
  const { state, composer } = thread;
  const window = useConversationFields(({ history: { messages, hasMore, hasMoreNewer } }) => ({
    messages,
    hasMore,
    hasMoreNewer,
  }));
  useEffect(() => {
    const { actionTarget, replyTarget, longTarget, selection, picture, video } = state.get();
    const isGone = (message: { id: string; ts: number } | null) =>
      message !== null && isGoneFromWindow(message, window);
    if (actionTarget && isGone(actionTarget.message)) patch(state, { actionTarget: null });
    if (isGone(replyTarget)) patch(state, { replyTarget: null });
    if (isGone(longTarget)) patch(state, { longTarget: null });
    // A message that has just been sent gets another id, which doesn't mean that it was deleted.
    const wasDeleted = (message: ThreadMessage) =>
      pendingNonceOf(message.id) === undefined && isGone(message);
    if (picture && wasDeleted(picture.message)) patch(state, { picture: null });
    if (video && wasDeleted(video.message)) patch(state, { video: null });
    if (!selection) return;
    const kept = new Set(window.messages.flatMap(({ id }) => (selection.has(id) ? [id] : [])));
    if (kept.size < selection.size) patch(state, { selection: kept.size > 0 ? kept : null });
  }, [state, window]);

  const blockedIds = useConversation(({ people }) => people.blockedIds);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list hides them again
  useEffect(() => {
    if (state.get().revealed.size > 0) patch(state, { revealed: NOTHING });
  }, [state, blockedIds]);

  const canReact = useConversation(({ actions }) => actions.react !== undefined);
  useEffect(() => {
    if (!canReact) patch(state, { actionTarget: null });
  }, [state, canReact]);

  const canPost = useConversation(({ writing }) => writing.canPost);
  useEffect(() => {
    if (canPost) return;
    composer.current?.edits.leave();
    patch(state, { replyTarget: null, attachOpen: false, camera: null });
    closeComposerPanels(thread);
    systemKeyboard.dismiss();
  }, [thread, state, composer, canPost]);
  return null;
}
