import { RowButton } from '../row/RowButton';
import { RowStatus } from '../row/RowStatus';
import { useThread } from '../threadContext';
import { uploadLabel } from './uploadingRow';
import { useUploadProgress } from './useUpload';

/** The progress of an upload, below its message, with a button to cancel it. */
export function UploadStatus({ stopping }: { readonly stopping: boolean }) {
  const { conversation, draftKey } = useThread();
  const progress = useUploadProgress();
  return (
    <RowStatus label={uploadLabel(progress, stopping)} isSilent={!stopping}>
      {!stopping && (
        <RowButton
          label="Cancel"
          spoken="Cancel this upload"
          testID="upload-cancel"
          onPress={() => draftKey && conversation.media?.sends.stop(draftKey)}
        />
      )}
    </RowStatus>
  );
}
