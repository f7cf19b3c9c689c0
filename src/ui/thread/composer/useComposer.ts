import { useEffect, useImperativeHandle, useLayoutEffect, useState } from 'react';
import { hasKeyboard } from '../../browserProps';
import { useRestoreKeyboardOnResume } from '../../keyboard/resume';
import { useBackLayer } from '../../overlays/backLayers';
import { type ComposerMedia, mediaSendSlots } from '../media/mediaSend';
import { coversComposer, useThread, useThreadState } from '../threadContext';
import type { ThreadScreenProps } from '../threadTypes';
import { ComposerModel } from './composerModel';
import { useDraftLife } from './useDraftLife';
import { useEditing } from './useEditing';

/** The composer of this thread, tied to what goes on around it. */
export function useComposer(screen: ThreadScreenProps): { model: ComposerModel; media: ComposerMedia } {
  const thread = useThread();
  const { draftKey, composerKey, composer } = thread;
  const [model] = useState(() => new ComposerModel(thread));
  const media = mediaSendSlots.useComposerMedia(composerKey, screen);
  useLayoutEffect(() => {
    model.media = media;
  }, [model, media]);
  useImperativeHandle(composer, () => model, [model]);
  useDraftLife(model, draftKey);
  useEditing(model, screen);

  const { canPost = true, restoreKey, title } = screen;
  useEffect(() => {
    if (!canPost) model.stopTyping();
  }, [model, canPost]);
  useEffect(() => () => model.stopTyping(), [model]);
  useEffect(() => {
    if (hasKeyboard) model.focus();
  }, [model]);

  const isPanelOpen = useThreadState(({ drawer, formatOpen }) => drawer !== 'off' || formatOpen);
  useBackLayer(isPanelOpen, 'composerPanel', model.closePanel);
  const isCovered = useThreadState(coversComposer);
  useRestoreKeyboardOnResume(model.field, draftKey ?? restoreKey ?? title, isCovered);
  return { model, media };
}
