import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../../controls/connectionWait';
import { RowButton } from '../row/RowButton';
import { RowStatus } from '../row/RowStatus';
import { useThread } from '../threadContext';
import { uploadLabel } from './uploadingRow';
import { useUploadProgress } from './useUpload';

/** The progress of an upload, below its message, with a button to cancel it. */
export function UploadStatus({ stopping }: { readonly stopping: boolean }) {
  const { conversation, draftKey } = useThread();
  const progress = useUploadProgress();
  const waiting = useConnectionWait() && !stopping;
  const label = waiting ? WAITING_FOR_CONNECTION : uploadLabel(progress, stopping);
  return (
    <RowStatus label={label} isSilent={!stopping && !waiting}>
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
