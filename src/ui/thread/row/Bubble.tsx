import { useEffect, useRef } from 'react';
import { View } from 'react-native';
import { readFrom } from '../../../platform/input/focus';
import { extractInviteCodes } from '../../../vocabulary/community/invites';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { UploadStatus } from '../attach/UploadStatus';
import { InviteEmbed } from '../body/InviteEmbed';
import type { ThreadMessage } from '../conversation';
import { ForwardedFromCard } from '../forward/ForwardedFromCard';
import { authorOf } from '../threadAuthors';
import { toggleSelected, useThread, useThreadState } from '../threadContext';
import { spokenAuthor } from './BotChip';
import { BubbleTouch } from './BubbleTouch';
import { MessageContent } from './MessageContent';
import { MessageQuote } from './MessageQuote';
import { BUBBLE_PAD_H } from './measures';
import { contentOf, isBare, isCall, type OpenMessageProps, timeText } from './messageRowRules';
import { CommandLine } from './SenderMarks';
import { useActions } from './useActions';

const MEDIA = { kind: 'media' } as const;

/** The content of a message in its frame, with the actions on a press. */
export function Bubble(props: OpenMessageProps) {
  const { row, around, mine, selecting } = props;
  const thread = useThread();
  const act = useActions(props);
  const message: ThreadMessage = row.item;
  const { id, sealed, interaction, forwardedFrom, replyTo } = message;
  const flashes = useThreadState(({ flashId }) => flashId === id);
  const selected = useThreadState(({ selection }) => selection?.has(id) ?? false);

  const upload = row.kind === 'pending' ? row.item.upload : undefined;
  const content = upload ? MEDIA : contentOf(message);
  const bare = isBare(row.kind, message, content);
  const inviteCodes =
    sealed || around.isSecret || !message.body ? [] : extractInviteCodes(message.body, around.inviteBase);
  const isPending = row.kind === 'pending';
  const isRefused = isPending && row.item.status === 'failed';
  const inlineTime = content.kind === 'text' && inviteCodes.length === 0;
  const time = upload ? (
    <UploadStatus stopping={upload.stopping} />
  ) : (
    !bare &&
    !isRefused && (
      <Text
        aria-hidden={isPending}
        style={[styles.time, (mine || flashes) && styles.timeMine, isPending && styles.timeToCome]}
      >
        {timeText(message)}
      </Text>
    )
  );

  const isSent = row.kind === 'msg';
  const toggle = isSent && selecting && !isCall(message) ? () => toggleSelected(thread, id) : undefined;
  const shape = bare ? styles.bare : [styles.bubble, mine ? styles.bubbleMine : styles.bubbleTheirs];
  const parts = (
    <>
      {interaction && !around.blockedIds.has(interaction.userId) && (
        <CommandLine
          interaction={interaction}
          invoker={authorOf(around, { fromUserId: interaction.userId })}
        />
      )}
      {forwardedFrom && <ForwardedFromCard fwd={forwardedFrom} onBubble={mine} />}
      {sealed?.forwardedLine !== undefined && (
        <Text style={[styles.forwardedLine, mine && styles.timeMine]}>{sealed.forwardedLine}</Text>
      )}
      {replyTo && (
        <MessageQuote
          reply={replyTo}
          author={authorOf(around, replyTo)}
          isOwn={replyTo.fromUserId === around.selfUserId}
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
        selfUserId={around.selfUserId}
        mine={mine}
        time={inlineTime ? time : null}
        isStored={isSent}
        onLongPress={act}
      />
      {inviteCodes.map((code) => (
        <InviteEmbed key={code} code={code} mine={mine} />
      ))}
      {!inlineTime && time && <View style={styles.timeBelow}>{time}</View>}
    </>
  );
  const touch = useRef<View>(null);
  // The list has jumped here.
  useEffect(() => {
    if (flashes) readFrom(touch.current);
  }, [flashes]);
  return (
    <BubbleTouch
      ref={touch}
      author={mine ? 'You' : spokenAuthor(authorOf(around, message))}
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

const TAIL = 4;

const styles = createStyles({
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
  time: { color: colors.textFaint, fontSize: typeScale.micro, lineHeight: 14 },
  timeMine: { color: 'rgba(255,255,255,0.9)' },
  /** Keeps its room, as the message would otherwise move once it is sent. */
  timeToCome: { opacity: 0 },
  timeBelow: { maxWidth: '100%', alignSelf: 'flex-end', marginTop: 3 },
  forwardedLine: {
    marginBottom: space.xs,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontStyle: 'italic',
  },
});
