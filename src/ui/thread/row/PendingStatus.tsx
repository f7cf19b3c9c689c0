import { takeBack } from '../attach/takeBack';
import type { PendingThreadRow } from '../list/unsentRows';
import { useThread } from '../threadContext';
import { RowButton } from './RowButton';
import { RowStatus } from './RowStatus';
import { snippetOf } from './snippet';

/** The state of an unsent message, below its bubble, with the buttons for a failed one. */
export function PendingStatus({ send }: { readonly send: PendingThreadRow }) {
  const thread = useThread();
  const { conversation } = thread;
  const { nonce, status, label, retryable, canTakeBack = false } = send;
  const hasFailed = status === 'failed';
  const snippet = snippetOf(send.body);
  return (
    <RowStatus label={label} hasFailed={hasFailed}>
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
  );
}
