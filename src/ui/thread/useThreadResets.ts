import { useEffect } from 'react';
import { patch } from '../../state/store';
import { systemKeyboard } from '../keyboard/systemKeyboard';
import { isGoneFromWindow } from './list/timeline';
import { closeComposerPanels, type Thread } from './threadContext';
import type { ThreadScreenProps } from './threadTypes';

const NOTHING: ReadonlySet<string> = new Set();

/** Lets go of what the thread held when its messages or the person's rights have gone. */
export function useThreadResets(thread: Thread, screen: ThreadScreenProps): void {
  const { state, composer } = thread;
  const { messages, hasMore, hasMoreNewer = false, blockedIds, canReact = true, canPost = true } = screen;

  useEffect(() => {
    const { actionTarget, replyTarget, longTarget, selection } = state.get();
    const isGone = (message: { id: string; ts: number } | null) =>
      message !== null && isGoneFromWindow(message, messages, { hasMore, hasMoreNewer });
    if (isGone(actionTarget)) patch(state, { actionTarget: null });
    if (isGone(replyTarget)) patch(state, { replyTarget: null });
    if (isGone(longTarget)) patch(state, { longTarget: null });
    if (!selection) return;
    const kept = new Set(messages.flatMap(({ id }) => (selection.has(id) ? [id] : [])));
    if (kept.size < selection.size) patch(state, { selection: kept.size > 0 ? kept : null });
  }, [state, messages, hasMore, hasMoreNewer]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list hides them again
  useEffect(() => {
    if (state.get().revealed.size > 0) patch(state, { revealed: NOTHING });
  }, [state, blockedIds]);

  useEffect(() => {
    if (!canReact) patch(state, { actionTarget: null });
  }, [state, canReact]);

  useEffect(() => {
    if (canPost) return;
    composer.current?.cancelEdit();
    patch(state, { replyTarget: null });
    closeComposerPanels(thread);
    systemKeyboard.dismiss();
  }, [thread, state, composer, canPost]);
}
