import { useEffect } from 'react';
import { useThreadState } from '../threadContext';
import type { ThreadScreenProps } from '../threadTypes';
import type { ComposerModel } from './composerModel';

/** Follows what becomes of the message being edited and of the edits already saved. */
export function useEditing(model: ComposerModel, screen: ThreadScreenProps): void {
  const { messages, hasMore, hasMoreNewer, longText, canPost } = screen;
  const rejections = longText?.editRejections;
  const editId = useThreadState(({ edit }) => edit?.id);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may settle an edit
  useEffect(() => model.reviewEdits(), [model, messages, hasMore, hasMoreNewer, rejections, canPost, editId]);
}
