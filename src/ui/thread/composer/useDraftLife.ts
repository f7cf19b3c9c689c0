import { useLayoutEffect } from 'react';
import type { PreparedMedia } from '../../../media/types';
import { subscribeToAll } from '../../../state/subscribeToAll';
import type { Thread } from '../threadContext';
import type { ComposerModel } from './composerModel';

/** Takes the conversation's draft as the composer opens, before it is seen, and puts it back as it closes. */
export function useDraftLife(model: ComposerModel, { conversation, draftKey }: Thread): void {
  const { drafts } = conversation;
  useLayoutEffect(() => {
    model.attachments.open();
    if (!draftKey || !drafts) return model.attachments.close;
    const draft = drafts.takeDraft<PreparedMedia>(draftKey);
    if (draft) model.receive(draft);
    const leave = drafts.registerLiveComposer(draftKey, model.receive, () => model.draft());
    const stopNoting = subscribeToAll(model.field.store, model.attachments.store)(drafts.noteWriting);
    return () => {
      leave();
      stopNoting();
      model.attachments.close();
      // Their contents go when nobody holds them any more.
      drafts.stashDraft(draftKey, model.draft(), () => {});
    };
  }, [model, draftKey, drafts]);
}
