/*
 * Draws one message row, choosing between a plain system line, a placeholder for a blocked sender
 * and the full message. The full message sets sender marks, bubble, status lines and reactions in
 * a column, and Bubble decides which touches the bubble takes. Rows read the thread's shared state
 * through narrow selectors and write to it to reveal, select, open actions or show a long text.
 * Handlers of the screen and composer are looked up through refs when used, while `around` carries
 * flags saying whether to offer them.
 */
import { memo, type ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { PRIVATE_REPLY_DISMISS, PRIVATE_REPLY_NOTE } from '../../../vocabulary/botCommands';
import { extractInviteCodes } from '../../../vocabulary/invites';
import { authorLabel } from '../../../vocabulary/names';
import { heldByFinger, pressOnEnter, pressOnMenuKey, pressOnSpace } from '../../browserProps';
import { groupDigits, longShowMoreLabel } from '../../message/body/longMessage';
import { ForwardedFromCard } from '../../message/forward/ForwardedFromCard';
import { InviteEmbed } from '../../message/InviteEmbed';
import { MessageReactions, spokenAuthor } from '../../message/rowWidgets';
import { SwipeToReply } from '../../message/SwipeToReply';
import { BUBBLE_PAD_H, COLUMN_MAX_FRACTION, type ThreadItemRow } from '../../message/threadRows';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import {
  closeComposerPanels,
  type Thread,
  toggleSelected,
  useThread,
  useThreadState,
} from '../threadContext';
import { type ThreadAuthor, type ThreadMessage, UNKNOWN_SENDER } from '../threadTypes';
import { MessageContent } from './MessageContent';
import { MessageQuote } from './MessageQuote';
import {
  contentOf,
  isBare,
  isCall,
  ROW_LONG_PRESS_MS,
  type RowSurroundings,
  SENDER_AVATAR_SIZE,
  shownBody,
  timeText,
} from './messageRowRules';
import { PendingStatus } from './PendingStatus';
import { RowButton } from './RowButton';
import { CommandLine, SenderAvatar, SenderLabel } from './SenderMarks';
import { snippetOf } from './snippet';

export type MessageItemRow = Extract<ThreadItemRow, { kind: 'msg' | 'pending' | 'private' }>;

interface MessageRowProps {
  readonly row: MessageItemRow;
  readonly around: RowSurroundings;
}

/**
 * Falls back to UNKNOWN_SENDER when there is no id, no resolver or no result, so callers need no
 * check of their own.
 */
const authorOf = ({ resolveAuthor }: RowSurroundings, userId?: string, fromKind?: 'bot'): ThreadAuthor =>
  (userId && resolveAuthor?.(userId, fromKind)) || UNKNOWN_SENDER;

/**
 * Only records the target in the shared state, after closing the composer's panels; nothing is
 * drawn from here.
 */
function openActions(thread: Thread, message: ThreadMessage): void {
  closeComposerPanels(thread);
  thread.state.setState({ actionTarget: message });
}

/** One message, sent or on its way, or a bot's private answer. */
export const MessageRow = memo(function MessageRow({ row, around }: MessageRowProps) {
  const message: ThreadMessage = row.item;
  // Must stay above the early return, since hooks have to run in the same order at each render.
  // The selector reduces the set to a yes or no for this message.
  const isRevealed = useThreadState((state) => state.revealed.has(message.id));
  // A system line has no bubble, sender or actions, and is settled before blocking is considered.
  if (message.sealed?.system) {
    return <Text style={[styles.system, row.gapAbove && styles.gapAbove]}>{message.body}</Text>;
  }
  // Calls, pending sends, private answers and the user's own messages are never hidden, even if
  // their sender's id is in the set.
  const isBlocked =
    row.kind === 'msg' &&
    !isCall(message) &&
    message.fromUserId !== around.selfUserId &&
    around.blockedIds.has(message.fromUserId);
  // isBlocked is passed on even after the reveal, because OpenMessage then names the sender in the
  // middle of a run too.
  return isBlocked && !isRevealed ? (
    <BlockedMessage row={row} hasGutter={around.senderAuthor !== undefined} />
  ) : (
    <OpenMessage row={row} around={around} isBlocked={isBlocked} />
  );
});

/**
 * Shows neither the text nor who sent it. The empty gutter keeps the placeholder in line with the
 * bubbles around it.
 */
function BlockedMessage({ row, hasGutter }: { row: MessageItemRow; hasGutter: boolean }) {
  const { state } = useThread();
  const { id } = row.item;
  // The placeholder flashes like a bubble, so a flash aimed at a hidden message can still be seen.
  const flashes = useThreadState(({ flashId }) => flashId === id);
  // Builds a new set instead of adding to the old one, so that the change is visible by identity
  // and other revealed messages stay revealed.
  const show = () => state.setState(({ revealed }) => ({ revealed: new Set([...revealed, id]) }));
  return (
    <View style={[styles.row, row.gapAbove && styles.gapAbove]}>
      {hasGutter && <View style={styles.gutter} />}
      <View style={[styles.blocked, flashes && styles.flashing]}>
        <Text style={styles.faint}>Blocked message</Text>
        <RowButton label="Show" spoken="Show blocked message" slop={{ x: 16, y: 16 }} onPress={show} />
      </View>
    </View>
  );
}

function OpenMessage({ row, around, isBlocked }: MessageRowProps & { isBlocked: boolean }) {
  const thread = useThread();
  const message: ThreadMessage = row.item;
  const { id, fromUserId, fromKind, sealed, reactions } = message;
  const selecting = useThreadState(({ selection }) => selection !== null);
  // Calls are left out here, so they can't be replied to. Bubble has an isSent of its own that
  // does include them.
  const isSent = row.kind === 'msg' && !isCall(message);
  const mine = fromUserId === around.selfUserId;

  // Undefined for the user's own messages and where the screen names no senders; the row then has
  // no gutter at all.
  const sender = mine ? undefined : around.senderAuthor?.(fromUserId, fromKind);
  // The picture and name stand only at the start of a run or on a revealed message. Other rows
  // keep the gutter without them, so that the bubbles stay aligned.
  const shownSender = row.startsRun || isBlocked ? sender : undefined;
  const opensProfile = Boolean(sender?.profile && around.onOpenProfile);

  // Passing no handler turns the swipe off while the wrapper stays in place, so starting a
  // selection doesn't rebuild the row.
  const canReply = isSent && !selecting && around.canPost;
  const reply = () => thread.composer.current?.startReply(message);
  // Null means the body is shown whole, and no "show more" follows.
  const { fullLen } = shownBody(message);
  const side = mine ? styles.mine : undefined;
  return (
    <SwipeToReply onReply={canReply ? reply : undefined}>
      <View style={[styles.row, mine && styles.rowMine, row.gapAbove && styles.gapAbove]}>
        {sender && (
          <Gutter author={sender}>
            {shownSender && (
              <SenderAvatar author={shownSender} userId={fromUserId} onOpenProfile={around.onOpenProfile} />
            )}
          </Gutter>
        )}
        <View style={[styles.column, side]}>
          {shownSender && <SenderLabel author={shownSender} spokenByPicture={opensProfile} />}
          <Bubble row={row} around={around} mine={mine} selecting={selecting} />
          {fullLen !== null && !selecting && (
            <ShowMore message={message} length={fullLen} around={around} mine={mine} />
          )}
          {row.kind === 'pending' && (
            <PendingStatus send={row.item} canRetry={around.canRetry} canDiscard={around.canDiscard} />
          )}
          {sealed?.note !== undefined && <Text style={styles.note}>{sealed.note}</Text>}
          {row.kind === 'private' && <PrivateNote message={message} canDismiss={around.canDismiss} />}
          {around.showsReactions && reactions && reactions.length > 0 && (
            <View style={styles.reactions}>
              <MessageReactions
                reactions={reactions}
                selfUserId={around.selfUserId}
                mine={mine}
                canToggle={around.canReact}
                onToggle={(emoji, add) => thread.props.current.onReact?.(id, emoji, add)}
              />
            </View>
          )}
        </View>
      </View>
    </SwipeToReply>
  );
}

/** Without a picture it still tells a screen reader whose message stands beside it. */
function Gutter({ author, children }: { author: ThreadAuthor; children: ReactNode }) {
  // Rows inside a run come here without children and get the label in place of the picture.
  if (children) return <View style={styles.gutter}>{children}</View>;
  return <View role="img" aria-label={spokenAuthor(author)} style={styles.gutter} />;
}

interface BubbleProps extends MessageRowProps {
  readonly mine: boolean;
  readonly selecting: boolean;
}

function Bubble({ row, around, mine, selecting }: BubbleProps) {
  const thread = useThread();
  const message: ThreadMessage = row.item;
  const { id, sealed, interaction, forwardedFrom, replyTo } = message;
  const flashes = useThreadState(({ flashId }) => flashId === id);
  const selected = useThreadState(({ selection }) => selection?.has(id) ?? false);

  const upload = row.kind === 'pending' ? row.item.upload : undefined;
  const content = contentOf(message, upload);
  const bare = isBare(row.kind, message, content);
  // Sealed messages and secret conversations show no invite cards, even when the text holds an
  // invite link.
  const inviteCodes =
    sealed || around.isSecret || !message.body ? [] : extractInviteCodes(message.body, around.inviteBase);
  // The time sits within the text only when nothing follows that text. With one invite code this
  // is false, and the time goes below the card instead. Pending and bare messages have no time in
  // either place.
  const inlineTime = content.kind === 'text' && row.kind !== 'pending' && inviteCodes.length === 0;
  const time =
    row.kind === 'pending' || bare ? null : (
      <Text style={[styles.time, mine && styles.timeMine]}>{timeText(message)}</Text>
    );

  // Includes calls, unlike the one in OpenMessage: a call can open the actions, but `toggle` below
  // refuses to select it.
  const isSent = row.kind === 'msg';
  // `act` and `toggle` exclude each other through `selecting`. During selection a call, a pending
  // send or a private answer has neither and can't be pressed.
  const act = isSent && !selecting && around.offersActions ? () => openActions(thread, message) : undefined;
  const toggle = isSent && selecting && !isCall(message) ? () => toggleSelected(thread, id) : undefined;
  const shape = bare ? styles.bare : [styles.bubble, mine ? styles.bubbleMine : styles.bubbleTheirs];
  // The quote and the content get `act` as well, because a touchable inside the bubble takes the
  // touch and the bubble's own long press would not fire.
  const parts = (
    <>
      {interaction && (
        <CommandLine interaction={interaction} invoker={authorOf(around, interaction.userId)} />
      )}
      {forwardedFrom && <ForwardedFromCard fwd={forwardedFrom} onBubble={mine} />}
      {sealed?.forwardedLine !== undefined && (
        <Text style={[styles.forwardedLine, mine && styles.timeMine]}>{sealed.forwardedLine}</Text>
      )}
      {replyTo && (
        <MessageQuote
          reply={replyTo}
          author={authorOf(around, replyTo.fromUserId, replyTo.fromKind)}
          blocked={replyTo.fromUserId !== undefined && around.blockedIds.has(replyTo.fromUserId)}
          missing={sealed?.replyMissing}
          mine={mine}
          onJump={(messageId) => thread.list.current?.jumpTo(messageId)}
          onLongPress={act}
        />
      )}
      <MessageContent
        content={content}
        message={message}
        upload={upload}
        around={around}
        mine={mine}
        isSent={isSent}
        time={inlineTime ? time : null}
        onLongPress={act}
      />
      {inviteCodes.map((code) => (
        <InviteEmbed key={code} code={code} mine={mine} />
      ))}
      {!inlineTime && time && <View style={styles.timeBelow}>{time}</View>}
    </>
  );
  // Later styles win: the red border replaces that of a private answer, and a flash covers the
  // bubble's own colour. Touches inside are switched off during selection, so that a tap on a link
  // or picture selects the message.
  return (
    <BubbleTouch
      onToggle={toggle}
      onAct={act}
      isSelected={selected}
      outline={[styles.outline, !bare && (mine ? styles.tailMine : styles.tailTheirs)]}
      isDeaf={selecting}
      style={[
        shape,
        row.kind === 'pending' && row.item.status !== 'sent' && styles.unsent,
        row.kind === 'private' && styles.private,
        sealed?.unopened === 'red' && styles.alarming,
        flashes && styles.flashing,
      ]}
    >
      {parts}
    </BubbleTouch>
  );
}

interface BubbleTouchProps {
  /** While messages are being picked. */
  readonly onToggle?: () => void;
  /**
   * Runs on a long press or from the keyboard, outside selection.
   */
  readonly onAct?: () => void;
  readonly isSelected: boolean;
  /** Lies over the bubble while it is selected. */
  readonly outline: StyleProp<ViewStyle>;
  /** Nothing inside takes touches. */
  readonly isDeaf: boolean;
  readonly style: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

function BubbleTouch(props: BubbleTouchProps) {
  const { onToggle, onAct, isSelected, outline, isDeaf, style, children } = props;
  // Always there, so that nothing inside starts anew as the picking begins.
  const inner = <View style={isDeaf && styles.deaf}>{children}</View>;
  // A hold toggles too, and once only: with onLongPress set, the release after it is not a press.
  // The outline is laid over the bubble, so selecting moves nothing.
  if (onToggle) {
    return (
      <Pressable
        role="checkbox"
        aria-checked={isSelected}
        onPress={onToggle}
        onLongPress={onToggle}
        delayLongPress={ROW_LONG_PRESS_MS}
        {...pressOnSpace(onToggle)}
        style={style}
      >
        {inner}
        {isSelected && <View style={outline} />}
      </Pressable>
    );
  }
  // With nothing to do, a plain view is used, so the bubble is not offered as a control.
  if (!onAct) return <View style={style}>{inner}</View>;
  // There is no onPress: a simple tap on the bubble does nothing, and the keys give keyboard users
  // the same way to the actions.
  return (
    <Pressable
      onLongPress={onAct}
      delayLongPress={ROW_LONG_PRESS_MS}
      {...pressOnMenuKey(onAct)}
      {...pressOnEnter(onAct)}
      style={[style, styles.still, heldByFinger]}
    >
      {inner}
    </Pressable>
  );
}

interface ShowMoreProps {
  readonly message: ThreadMessage;
  /**
   * The full length that shownBody reported, which is present even when the message's own fullLen
   * is not.
   */
  readonly length: number;
  readonly around: RowSurroundings;
  readonly mine: boolean;
}

function ShowMore({ message, length, around, mine }: ShowMoreProps) {
  const { state } = useThread();
  const { id, ts, editedAt, mentions = [], body, fullLen, fromUserId, fromKind } = message;
  const open = () => {
    const authorName = mine ? 'You' : authorLabel(authorOf(around, fromUserId, fromKind));
    // Without fullLen the body held here is already whole and is passed along. With it, localFull
    // stays undefined, telling the reader of longTarget that the text at hand is not the full one.
    const localFull = fullLen === undefined ? body : undefined;
    state.setState({ longTarget: { id, ts, editedAt, mentions, authorName, localFull } });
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

/**
 * The button's spoken name includes a snippet of the answer, so that several of them can be told
 * apart by ear. canDismiss decides whether it is offered, and the handler is looked up on press.
 */
function PrivateNote({ message, canDismiss }: { message: ThreadMessage; canDismiss: boolean }) {
  const thread = useThread();
  return (
    <View style={styles.privateNote}>
      <Text style={styles.faint}>{PRIVATE_REPLY_NOTE}</Text>
      {canDismiss && (
        <RowButton
          label={PRIVATE_REPLY_DISMISS}
          spoken={`${PRIVATE_REPLY_DISMISS} ${snippetOf(message.body)}`}
          onPress={() => thread.props.current.onDismissPrivate?.(message.id)}
        />
      )}
    </View>
  );
}

/**
 * The small radius of the bubble's lower corner on its sender's side. The selection outline uses
 * it as well, so that its shape follows the bubble's.
 */
const TAIL = 4;

/**
 * column limits the width as a share of the row, and bubble's 100% is measured against that
 * column. bare has no side padding or background, so its content fills the width.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row' },
  rowMine: { justifyContent: 'flex-end' },
  gapAbove: { marginTop: space.sm },
  gutter: { width: SENDER_AVATAR_SIZE, marginRight: space.sm, flexShrink: 0 },
  column: { maxWidth: `${COLUMN_MAX_FRACTION * 100}%`, flexShrink: 1, alignItems: 'flex-start' },
  mine: { alignItems: 'flex-end' },
  bubble: {
    maxWidth: '100%',
    paddingHorizontal: BUBBLE_PAD_H,
    paddingVertical: 7,
    borderRadius: radius.md,
  },
  bubbleMine: { backgroundColor: colors.accent, borderBottomRightRadius: TAIL },
  bubbleTheirs: { backgroundColor: colors.bgElevated, borderBottomLeftRadius: TAIL },
  bare: { maxWidth: '100%', paddingVertical: 2, borderRadius: radius.md },
  unsent: { opacity: 0.75 },
  private: { borderWidth: 1, borderColor: colors.accent },
  alarming: { borderWidth: 2, borderColor: colors.danger },
  flashing: { backgroundColor: colors.accentDeep },
  outline: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    borderWidth: 2,
    borderColor: colors.text,
    borderRadius: radius.md,
  },
  tailMine: { borderBottomRightRadius: TAIL },
  tailTheirs: { borderBottomLeftRadius: TAIL },
  still: { cursor: 'auto' },
  deaf: { pointerEvents: 'none' },
  time: { color: colors.textFaint, fontSize: typeScale.micro, lineHeight: 14 },
  timeMine: { color: 'rgba(255,255,255,0.9)' },
  timeBelow: { alignSelf: 'flex-end', marginTop: 3 },
  forwardedLine: {
    marginBottom: space.xs,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontStyle: 'italic',
  },
  showMore: { minHeight: 32, justifyContent: 'center' },
  reactions: { marginBottom: space.xs },
  note: { marginTop: 3, color: colors.warning, fontSize: typeScale.meta },
  privateNote: { flexDirection: 'row', alignItems: 'center', gap: space.md, paddingTop: 3 },
  faint: { color: colors.textFaint, fontSize: typeScale.meta },
  blocked: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingVertical: space.xs,
    paddingHorizontal: space.sm,
    borderRadius: radius.sm,
  },
  system: { alignSelf: 'center', textAlign: 'center', color: colors.textFaint, fontSize: typeScale.meta },
});
