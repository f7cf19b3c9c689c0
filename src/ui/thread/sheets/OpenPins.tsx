import { patch } from '../../../state/store';
import { useConversationFields, useThread, useThreadState } from '../threadContext';
import { PinnedSheet } from './PinnedSheet';

export const OpenPins = () => useThreadState(({ pinsOpen }) => pinsOpen) && <Pins />;

function Pins() {
  const { conversation, state, list } = useThread();
  const shown = useConversationFields(({ pins, people, actions }) => ({
    records: pins?.records,
    canUnpin: actions.pin !== undefined,
    resolveAuthor: people.resolveAuthor,
    blockedIds: people.blockedIds,
  }));
  return (
    <PinnedSheet
      {...shown}
      selfUserId={conversation.selfUserId}
      onUnpin={(messageId) => conversation.actions.pin?.(messageId, false)}
      onJump={(messageId) => list.current?.jumpTo(messageId)}
      onClose={() => patch(state, { pinsOpen: false })}
    />
  );
}
