import { View } from 'react-native';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { takeBack } from '../attach/takeBack';
import { useUpload } from '../attach/useUpload';
import { isFailed, type PendingThreadRow } from '../list/unsentRows';
import { useConversation, useThread } from '../threadContext';
import { RowButton } from './RowButton';
import { RowStatus } from './RowStatus';
import { snippetOf } from './snippet';

/** On most lines, messages are sent by then, and nobody has time to read more. */
const SLOW_MS = 2000;

/** The state of an unsent message, below its bubble, with the buttons for a failed one. */
export function PendingStatus({ send }: { readonly send: PendingThreadRow }) {
  const thread = useThread();
  const { conversation } = thread;
  const { nonce, status, label, retryable, canTakeBack = false } = send;
  const hasFailed = status === 'failed';
  const snippet = snippetOf(send.body);
  const isSending = status === 'sending';
  const isSlow = useOverdue(isSending, SLOW_MS);
  const isOffline = useConnectionWait();
  const isUploading = useUpload() !== null;
  const isLast = useConversation(
    ({ unsent: { sends } }) => !isUploading && sends.at(-1)?.nonce === nonce && !sends.some(isFailed),
  );
  return (
    // Always there: screen readers skip a failure that appears together with its line.
    <View style={isSending && [styles.over, !(isLast && (isSlow || isOffline)) && styles.unseen]}>
      <RowStatus
        label={isSending && isOffline ? WAITING_FOR_CONNECTION : label}
        hasFailed={hasFailed}
        numberOfLines={isSending ? 1 : undefined}
      >
        {hasFailed && (
          <>
            {retryable && (
              <RowButton
                label="Try again"
                spoken={`Try sending ${snippet} again`}
                onPress={() => conversation.unsent.retry(nonce)}
              />
            )}
            {canTakeBack && (
              <RowButton
                label="Back to draft"
                spoken={`Put ${snippet} back into your draft`}
                onPress={() => void takeBack(thread, send)}
              />
            )}
            <RowButton
              label="Discard"
              spoken={`Discard ${snippet}`}
              onPress={() => conversation.unsent.discard(nonce)}
            />
          </>
        )}
      </RowStatus>
    </View>
  );
}

const styles = createStyles({
  /** Lies over the place that is kept below the last message, so that nothing moves. Others have no such place. */
  over: { height: 0 },
  unseen: { overflow: 'hidden' },
});
