import { patch } from '../../../state/store';
import { useThread, useThreadState } from '../threadContext';
import { LongMessageSheet } from './LongMessageSheet';
import { copyNotice, fetchFullText } from './messageCopy';

/** The long message that the person is reading. */
export function OpenLongMessage() {
  const { conversation, state } = useThread();
  const target = useThreadState(({ longTarget }) => longTarget);
  return (
    target && (
      <LongMessageSheet
        target={target}
        fetchFull={(id, editedAt) => fetchFullText({ id, editedAt }, conversation)}
        selfId={conversation.selfUserId}
        onClose={() => patch(state, { longTarget: null })}
        onCopied={copyNotice}
      />
    )
  );
}
