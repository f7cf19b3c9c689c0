import { useLayoutEffect } from 'react';
import type { PreparedMedia } from '../../../media/types';
import { subscribeToAll } from '../../../state/subscribeToAll';
import type { Thread } from '../threadContext';
import type { ComposerModel } from './composerModel';

/**
 * Restores the conversation's draft when the composer opens, before the first frame, and stores it when the composer
 * closes.
 */
export function useDraftLife(model: ComposerModel, { conversation, draftKey, state }: Thread): void {
  const { drafts } = conversation;
  useLayoutEffect(() => {
    model.attachments.open();
    if (!draftKey || !drafts) return model.attachments.close;
    const draft = drafts.takeDraft<PreparedMedia>(draftKey);
    if (draft) model.receive(draft);
    const leave = drafts.registerLiveComposer(draftKey, model.receive, () => model.draft());
    // The draft's reply and edits are part of the thread's state.
    const parts = subscribeToAll(model.field.store, model.attachments.store, state);
    const stopNoting = parts(drafts.noteWriting);
    return () => {
      leave();
      stopNoting();
      model.attachments.close();
      drafts.stashDraft(draftKey, model.draft());
    };
  }, [model, draftKey, drafts, state]);
}
