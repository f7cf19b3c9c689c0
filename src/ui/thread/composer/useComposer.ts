import { useEffect, useImperativeHandle, useState } from 'react';
import { useIsForeground } from '../../../state/hooks/useIsForeground';
import { callInFront } from '../../../state/stores/callInFront';
import { hasKeyboard } from '../../browserProps';
import { useConnectionWait } from '../../controls/connectionWait';
import { useRestoreKeyboardOnResume } from '../../keyboard/native/resume';
import { useBackLayer } from '../../overlays/backLayers';
import { coversComposer, useConversation, useThread, useThreadState } from '../threadContext';
import { ComposerModel } from './composerModel';
import { followEdits, stopFollowing } from './leftEdits';
import { useDraftLife } from './useDraftLife';

/** The composer of this thread, connected with the conversation, its draft and the connection. */
export function useComposer(): ComposerModel {
  const thread = useThread();
  const { conversation, draftKey, composer } = thread;
  const [model] = useState(() => new ComposerModel(thread));
  useImperativeHandle(composer, () => model, [model]);
  useDraftLife(model, thread);

  const canPost = useConversation(({ writing }) => writing.canPost);
  useEffect(() => {
    if (!canPost) model.field.stopTyping();
  }, [model, canPost]);
  useEffect(() => {
    stopFollowing(draftKey);
    return () => {
      model.field.stopTyping();
      model.edits.sendBeforeClosing();
      followEdits(thread);
    };
  }, [model, thread, draftKey]);
  const isForeground = useIsForeground();
  useEffect(() => {
    if (!isForeground) model.edits.sendBeforeClosing();
  }, [model, isForeground]);
  const isOffline = useConnectionWait();
  useEffect(() => model.edits.followLine(isOffline), [model, isOffline]);
  useEffect(
    () =>
      callInFront.subscribe(() => {
        if (callInFront.get()) model.field.stopTyping();
      }),
    [model],
  );
  useEffect(() => {
    if (hasKeyboard) model.field.focus();
  }, [model]);

  const isPanelOpen = useThreadState(({ drawer, formatOpen }) => drawer !== 'off' || formatOpen);
  useBackLayer(isPanelOpen, 'composerPanel', model.closePanel);
  const isCovered = useThreadState(coversComposer);
  useRestoreKeyboardOnResume(model.field.input, draftKey ?? conversation.title, isCovered);
  return model;
}
