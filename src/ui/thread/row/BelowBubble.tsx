import { View } from 'react-native';
import { patch } from '../../../state/store';
import { PRIVATE_REPLY_DISMISS, PRIVATE_REPLY_NOTE } from '../../../vocabulary/chat/botCommands';
import { authorLabel } from '../../../vocabulary/people/names';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { groupDigits, longShowMoreLabel } from '../body/longMessage';
import type { ThreadMessage } from '../conversation';
import { authorOf } from '../threadAuthors';
import { useThread } from '../threadContext';
import { EditStatus } from './EditStatus';
import { MessageReactions } from './MessageReactions';
import { type OpenMessageProps, type RowSurroundings, wholeLength } from './messageRowRules';
import { PendingStatus } from './PendingStatus';
import { RowButton } from './RowButton';
import { RowStatus } from './RowStatus';
import { snippetOf } from './snippet';
import { useActions } from './useActions';

/**
 * Everything below a message's bubble: the button for the rest of a long text, the state of the message, and reactions.
 */
export function BelowBubble(props: OpenMessageProps) {
  const { row, around, mine, selecting } = props;
  const thread = useThread();
  const act = useActions(props);
  const message: ThreadMessage = row.item;
  const { id, sealed, reactions } = message;
  const length = wholeLength(message);
  return (
    <>
      {length !== null && !selecting && (
        <ShowMore message={message} length={length} around={around} mine={mine} />
      )}
      {row.kind === 'msg' && mine && <EditStatus message={message} canPost={around.canPost} />}
      {message.leaving && <RowStatus label="Deleting…" />}
      {row.kind === 'pending' && !row.item.upload && <PendingStatus send={row.item} />}
      {sealed?.note !== undefined && <Text style={styles.note}>{sealed.note}</Text>}
      {row.kind === 'private' && <PrivateNote message={message} />}
      {reactions && reactions.length > 0 && (
        <View style={styles.reactions}>
          <MessageReactions
            reactions={reactions}
            selfUserId={around.selfUserId}
            mine={mine}
            canToggle={around.canReact}
            onToggle={(emoji, add) => thread.conversation.actions.react?.(id, emoji, add)}
            onLongPress={act}
          />
        </View>
      )}
    </>
  );
}

interface ShowMoreProps {
  readonly message: ThreadMessage;
  readonly length: number;
  readonly around: RowSurroundings;
  readonly mine: boolean;
}

function ShowMore({ message, length, around, mine }: ShowMoreProps) {
  const { state } = useThread();
  const { id, ts, editedAt, mentions = [], body, fullLen } = message;
  const open = () => {
    const authorName = mine ? 'You' : authorLabel(authorOf(around, message));
    const localFull = fullLen === undefined ? body : undefined;
    patch(state, { longTarget: { id, ts, editedAt, mentions, authorName, localFull } });
  };
  return (
    <View style={styles.showMore}>
      <RowButton
        label={longShowMoreLabel(length)}
        spoken={`Show more, ${groupDigits(length)} characters. Opens the whole message`}
        testID="long-show-more"
        onPress={open}
      />
    </View>
  );
}

function PrivateNote({ message }: { message: ThreadMessage }) {
  const thread = useThread();
  return (
    <View style={styles.privateNote}>
      <Text style={styles.faint}>{PRIVATE_REPLY_NOTE}</Text>
      <RowButton
        label={PRIVATE_REPLY_DISMISS}
        spoken={`${PRIVATE_REPLY_DISMISS} ${snippetOf(message.body)}`}
        onPress={() => thread.conversation.privateReplies?.dismiss(message.id)}
      />
    </View>
  );
}

const styles = createStyles({
  showMore: { minHeight: 32, justifyContent: 'center' },
  reactions: { marginBottom: space.xs },
  note: { marginTop: 3, color: colors.warning, fontSize: typeScale.meta },
  privateNote: { flexDirection: 'row', alignItems: 'center', gap: space.md, paddingTop: 3 },
  faint: { color: colors.textFaint, fontSize: typeScale.meta },
});
