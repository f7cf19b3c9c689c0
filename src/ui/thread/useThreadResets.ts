import { useEffect } from 'react';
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
    const { actionTarget, replyTarget, longTarget, selection } = state.getState();
    const isGone = (message: { id: string; ts: number } | null) =>
      message !== null && isGoneFromWindow(message, messages, { hasMore, hasMoreNewer });
    if (isGone(actionTarget)) state.setState({ actionTarget: null });
    if (isGone(replyTarget)) state.setState({ replyTarget: null });
    if (isGone(longTarget)) state.setState({ longTarget: null });
    if (!selection) return;
    const kept = new Set(messages.flatMap(({ id }) => (selection.has(id) ? [id] : [])));
    if (kept.size < selection.size) state.setState({ selection: kept.size > 0 ? kept : null });
  }, [state, messages, hasMore, hasMoreNewer]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list hides them again
  useEffect(() => {
    if (state.getState().revealed.size > 0) state.setState({ revealed: NOTHING });
  }, [state, blockedIds]);

  useEffect(() => {
    if (!canReact) state.setState({ actionTarget: null });
  }, [state, canReact]);

  useEffect(() => {
    if (canPost) return;
    composer.current?.cancelEdit();
    state.setState({ replyTarget: null });
    closeComposerPanels(thread);
    systemKeyboard.dismiss();
  }, [thread, state, composer, canPost]);
}
