import { useEffect } from 'react';
import { useStore } from '../../../state/hooks/useStore';
import { createStore, patch } from '../../../state/store';
import { MAX_MEDIA_ATTACHMENTS_PER_MSG } from '../../../vocabulary/files/media';
import { DEFAULT_MEDIA_RETENTION, type RetentionPick } from '../../../vocabulary/files/retention';
import type { ComposerModel } from '../composer/composerModel';
import { useConversationFields, useThread, useThreadState } from '../threadContext';
import { AttachSheet } from './AttachSheet';
import { type AttachAction, attachActions, mediaMeans, retentionChoice } from './attachRules';
import { MediaTray } from './MediaTray';
import { OpenCamera } from './OpenCamera';
import { uploadErrorText } from './trayTexts';
import { usePreparing, useUpload } from './useUpload';

/** What can be attached now, and the actions that do so. */
export function useAttaching(model: ComposerModel) {
  const { conversation } = useThread();
  const means = useConversationFields(mediaMeans);
  const { legacyFile } = useConversationFields(({ files }) => ({ legacyFile: files !== undefined }));
  const isFull = useStore(
    model.attachments.store,
    ({ tray }) => tray.length >= MAX_MEDIA_ATTACHMENTS_PER_MSG,
  );
  const isInPicker = useStore(model.attachments.store, ({ picking }) => picking);
  const preparing = usePreparing();
  const isPicking = isInPicker || preparing !== null;
  const isUploading = useUpload() !== null;
  const busy = isPicking || isUploading;
  const actions = attachActions({ attachable: means.attachable, filesEnabled: means.files, legacyFile });
  const run = ({ key, fileMode }: AttachAction) => {
    if (key === 'camera') void model.camera.open();
    else if (key === 'gallery') void model.attachments.pick('media');
    else if (fileMode === 'attachment') void model.attachments.pick('files');
    else conversation.files?.onSend();
  };
  return { means, actions, busy, isPicking, preparing, isUploading, isFull, run };
}

export type Attaching = ReturnType<typeof useAttaching>;

const KEPT_BY_DEFAULT = createStore<RetentionPick>(DEFAULT_MEDIA_RETENTION);

interface AttachAreaProps {
  readonly model: ComposerModel;
  readonly attaching: Attaching;
}

/** The attachments of the next message, above the text field, with the sheet and the camera that add more. */
export function AttachArea({ model, attaching }: AttachAreaProps) {
  const { state, conversation } = useThread();
  const { means, actions, busy, isPicking, preparing, isFull, run } = attaching;
  const { attachments } = model;
  const { tray, retention, dropped, notice, uploadError, uploadRefusal } = useStore(attachments.store);
  const preferred = useStore(conversation.media?.retention ?? KEPT_BY_DEFAULT);
  const isEditing = useThreadState(({ edit }) => edit !== null);
  const isSheetOpen = useThreadState(({ attachOpen }) => attachOpen);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was in use may be let go of afterwards
  useEffect(() => attachments.keepPossible(means), [attachments, means, busy]);

  return (
    <>
      {isSheetOpen && (
        <AttachSheet
          actions={actions}
          disabled={busy || isFull}
          videos={means.videos}
          onPick={run}
          onClose={() => patch(state, { attachOpen: false })}
        />
      )}
      {means.attachable && <OpenCamera model={model} videos={means.videos} />}
      {means.attachable && !isEditing && (
        <MediaTray
          items={tray}
          onRemove={attachments.remove}
          busy={busy}
          preparing={isPicking}
          preparingItems={preparing}
          dropped={dropped}
          onDismissDropped={attachments.dismissDropped}
          uploadError={uploadErrorText(uploadError, uploadRefusal)}
          onDismissUploadError={attachments.dismissUploadError}
          notice={notice}
          onDismissNotice={attachments.dismissNotice}
          retention={retentionChoice(means, retention, preferred)}
          onRetention={attachments.chooseRetention}
        />
      )}
    </>
  );
}
