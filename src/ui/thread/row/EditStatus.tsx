import { useOverdue } from '../../../state/hooks/useOverdue';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../../controls/connectionWait';
import type { ThreadMessage } from '../conversation';
import { useThread, useThreadState } from '../threadContext';
import { RowButton } from './RowButton';
import { RowStatus } from './RowStatus';
import { snippetOf } from './snippet';

/** A response that comes sooner needs no notice. */
const SAVING_SHOWN_AFTER_MS = 1000;

interface EditStatusProps {
  readonly message: ThreadMessage;
  readonly canPost: boolean;
}

/** The state of a message's last edit, while the message itself still shows its old text. */
export function EditStatus({ message, canPost }: EditStatusProps) {
  const { composer } = useThread();
  const waiting = useConnectionWait();
  const edit = useThreadState(({ sentEdits }) => sentEdits.get(message.id));
  // The message shows its old text until the server has stored the edit. So this notice also appears if the connection
  // was lost unnoticed.
  const late = useOverdue(edit !== undefined && edit.reason === undefined, SAVING_SHOWN_AFTER_MS);
  if (!edit) return null;
  if (edit.reason === undefined) {
    if (waiting) return <RowStatus label={`Edited · ${WAITING_FOR_CONNECTION}`} />;
    return late && <RowStatus label="Saving your edit…" />;
  }
  const snippet = snippetOf(edit.text);
  return (
    <RowStatus label="Your edit wasn’t saved" hasFailed>
      {canPost && (
        <RowButton
          label="Edit again"
          spoken={`Go on with the edit ${snippet}`}
          onPress={() => composer.current?.edits.start(message)}
        />
      )}
      <RowButton
        label="Discard"
        spoken={`Discard the edit ${snippet}`}
        onPress={() => composer.current?.edits.discard(message.id)}
      />
    </RowStatus>
  );
}
