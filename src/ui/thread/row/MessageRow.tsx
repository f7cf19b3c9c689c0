import { memo } from 'react';
import { View } from 'react-native';
import { patch } from '../../../state/store';
import { BLOCKED_MESSAGE } from '../../../vocabulary/chat/previews';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import type { ThreadMessage } from '../conversation';
import { useThread, useThreadState } from '../threadContext';
import { BelowBubble } from './BelowBubble';
import { Bubble } from './Bubble';
import { COLUMN_MAX_FRACTION, SENDER_AVATAR_SIZE } from './measures';
import { isCall, type MessageItemRow, type MessageRowProps } from './messageRowRules';
import { RowButton } from './RowButton';
import { SenderAvatar, SenderLabel } from './SenderMarks';
import { SwipeToReply } from './SwipeToReply';

/** One message, sent or unsent, or a private reply of a bot. */
export const MessageRow = memo(function MessageRow({ row, around }: MessageRowProps) {
  const message: ThreadMessage = row.item;
  const isRevealed = useThreadState((state) => state.revealed.has(message.id));
  if (message.sealed?.system) {
    return <Text style={[styles.system, row.gapAbove && styles.gapAbove]}>{message.body}</Text>;
  }
  const isBlocked =
    row.kind === 'msg' &&
    !isCall(message) &&
    message.fromUserId !== around.selfUserId &&
    around.blockedIds.has(message.fromUserId);
  return isBlocked && !isRevealed ? (
    <BlockedMessage row={row} hasGutter={around.senderAuthor !== undefined} />
  ) : (
    <OpenMessage row={row} around={around} isBlocked={isBlocked} />
  );
});

function BlockedMessage({ row, hasGutter }: { row: MessageItemRow; hasGutter: boolean }) {
  const { state } = useThread();
  const { id } = row.item;
  const flashes = useThreadState(({ flashId }) => flashId === id);
  const show = () => patch(state, { revealed: new Set([...state.get().revealed, id]) });
  return (
    <View style={[styles.row, row.gapAbove && styles.gapAbove]}>
      {hasGutter && <View style={styles.gutter} />}
      <View style={[styles.blocked, flashes && styles.flashing]}>
        <Text style={styles.faint}>{BLOCKED_MESSAGE}</Text>
        <RowButton label="Show" spoken="Show blocked message" slop={{ x: 16, y: 16 }} onPress={show} />
      </View>
    </View>
  );
}

function OpenMessage({ row, around, isBlocked }: MessageRowProps & { isBlocked: boolean }) {
  const thread = useThread();
  const message: ThreadMessage = row.item;
  const { fromUserId, fromKind } = message;
  const selecting = useThreadState(({ selection }) => selection !== null);
  const isSent = row.kind === 'msg' && !isCall(message);
  const mine = fromUserId === around.selfUserId;

  const sender = mine ? undefined : around.senderAuthor?.(fromUserId, fromKind);
  const shownSender = row.startsRun || isBlocked ? sender : undefined;

  const canReply = isSent && !selecting && around.canPost && !message.sealed?.unopened;
  const reply = () => thread.composer.current?.startReply(message);
  return (
    <SwipeToReply onReply={canReply ? reply : undefined}>
      <View style={[styles.row, mine && styles.rowMine, row.gapAbove && styles.gapAbove]}>
        {sender && (
          <View style={styles.gutter}>
            {shownSender && (
              <SenderAvatar author={shownSender} userId={fromUserId} onOpenProfile={around.openProfile} />
            )}
          </View>
        )}
        <View style={[styles.column, mine && styles.columnMine]}>
          {shownSender && <SenderLabel author={shownSender} />}
          <Bubble row={row} around={around} mine={mine} selecting={selecting} />
          <BelowBubble row={row} around={around} mine={mine} selecting={selecting} />
        </View>
      </View>
    </SwipeToReply>
  );
}

const styles = createStyles({
  row: { flexDirection: 'row' },
  rowMine: { justifyContent: 'flex-end' },
  gapAbove: { marginTop: space.sm },
  gutter: { width: SENDER_AVATAR_SIZE, marginRight: space.sm, flexShrink: 0 },
  column: { maxWidth: `${COLUMN_MAX_FRACTION * 100}%`, flexShrink: 1, alignItems: 'flex-start' },
  columnMine: { alignItems: 'flex-end' },
  faint: { color: colors.textFaint, fontSize: typeScale.meta },
  blocked: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingVertical: space.xs,
    paddingHorizontal: space.sm,
    borderRadius: radius.sm,
  },
  flashing: { backgroundColor: colors.accentDeep },
  system: { alignSelf: 'center', textAlign: 'center', color: colors.textFaint, fontSize: typeScale.meta },
});
