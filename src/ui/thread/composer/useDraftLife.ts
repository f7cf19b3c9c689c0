import { useLayoutEffect } from 'react';
import {
  type DraftKey,
  noteWriting,
  registerLiveComposer,
  stashDraft,
  takeDraft,
} from '../../../state/stores/drafts';
import type { ComposerModel } from './composerModel';

/** Takes the conversation's draft as the composer opens, before it is seen, and puts it back as it closes. */
export function useDraftLife(model: ComposerModel, draftKey: DraftKey | null): void {
  useLayoutEffect(() => {
    if (!draftKey) return;
    const draft = takeDraft(draftKey);
    if (draft) model.receive(draft);
    const leave = registerLiveComposer(draftKey, model.receive, () => model.draft());
    const stopNoting = model.store.subscribe(noteWriting);
    return () => {
      leave();
      stopNoting();
      stashDraft(draftKey, model.draft(), () => {});
    };
  }, [model, draftKey]);
}
