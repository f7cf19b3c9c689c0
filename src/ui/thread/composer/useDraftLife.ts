import { useLayoutEffect } from 'react';
import type { PreparedMedia } from '../../../media/types';
import {
  type DraftKey,
  noteWriting,
  registerLiveComposer,
  stashDraft,
  takeDraft,
} from '../../../state/stores/drafts';
import { subscribeToAll } from '../../../state/subscribeToAll';
import type { ComposerModel } from './composerModel';

/** Takes the conversation's draft as the composer opens, before it is seen, and puts it back as it closes. */
export function useDraftLife(model: ComposerModel, draftKey: DraftKey | null): void {
  useLayoutEffect(() => {
    model.attachments.open();
    if (!draftKey) return model.attachments.close;
    const draft = takeDraft<PreparedMedia>(draftKey);
    if (draft) model.receive(draft);
    const leave = registerLiveComposer(draftKey, model.receive, () => model.draft());
    const stopNoting = subscribeToAll(model.store, model.attachments.store)(noteWriting);
    return () => {
      leave();
      stopNoting();
      model.attachments.close();
      // Their contents go when nobody holds them any more.
      stashDraft(draftKey, model.draft(), () => {});
    };
  }, [model, draftKey]);
}
