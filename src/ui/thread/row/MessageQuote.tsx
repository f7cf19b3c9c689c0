import { useId } from 'react';
import { Pressable, View } from 'react-native';
import type { ReplyRecord } from '../../../vocabulary/chat/messages';
import { BLOCKED_MESSAGE } from '../../../vocabulary/chat/previews';
import { marksBot } from '../../../vocabulary/people/names';
import { describedBy } from '../../browserProps';
import { createStyles } from '../../createStyles';
import { Text, WrittenText } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { ThreadAuthor } from '../threadAuthors';
import { BOT_SPOKEN, BotChip } from './BotChip';
import { ROW_LONG_PRESS_MS } from './messageRowRules';
import { snippetOf } from './snippet';

interface MessageQuoteProps {
  readonly reply: ReplyRecord;
  readonly author: ThreadAuthor;
  /** The quoted message is the person's own. */
  readonly isOwn: boolean;
  readonly blocked: boolean;
  /** Text in place of a quoted message that is not available. */
  readonly missing?: string;
  /** The quote is on the coloured bubble of an own message. */
  readonly mine: boolean;
  readonly onJump: (messageId: string) => void;
  readonly onLongPress?: () => void;
}

function goneText({ reply, blocked, missing }: MessageQuoteProps): string | undefined {
  if (missing !== undefined) return missing;
  if (reply.deleted) return 'Original message was deleted';
  return blocked ? BLOCKED_MESSAGE : undefined;
}

function spokenOf({ author, isOwn }: MessageQuoteProps): string {
  if (isOwn) return 'Go to your message';
  return marksBot(author)
    ? `Go to a message from ${author.name}, ${BOT_SPOKEN}`
    : `Go to ${author.name}'s message`;
}

/** The start of the message to which this one replies. */
export function MessageQuote(props: MessageQuoteProps) {
  const { reply, author, mine, onJump, onLongPress } = props;
  const snippetId = useId();
  const frame = [styles.quote, mine && styles.quoteMine];
  const gone = goneText(props);
  if (gone !== undefined) {
    return (
      <View style={frame}>
        <Text numberOfLines={1} style={[styles.text, styles.gone, mine && styles.textMine]}>
          {gone}
        </Text>
      </View>
    );
  }
  const content = (
    <>
      <View style={styles.author}>
        <Text numberOfLines={1} style={[styles.name, mine && styles.nameMine]}>
          {author.name}
        </Text>
        {marksBot(author) && <BotChip onBubble={mine} />}
      </View>
      <WrittenText nativeID={snippetId} numberOfLines={2} style={[styles.text, mine && styles.textMine]}>
        {snippetOf(reply.body)}
      </WrittenText>
    </>
  );
  if (!reply.id) return <View style={frame}>{content}</View>;
  return (
    <Pressable
      role="button"
      aria-label={spokenOf(props)}
      {...describedBy(snippetId)}
      onPress={() => onJump(reply.id)}
      onLongPress={onLongPress}
      delayLongPress={ROW_LONG_PRESS_MS}
      style={({ pressed }) => [frame, pressed && styles.pressed]}
    >
      {content}
    </Pressable>
  );
}

const styles = createStyles({
  quote: {
    gap: 1,
    marginBottom: space.xs,
    paddingVertical: space.xs,
    paddingHorizontal: space.sm,
    borderLeftWidth: 3,
    borderLeftColor: colors.accent,
    borderRadius: 4,
    backgroundColor: 'rgba(255,255,255,0.05)',
  },
  quoteMine: { borderLeftColor: 'rgba(255,255,255,0.7)', backgroundColor: 'rgba(0,0,0,0.14)' },
  pressed: { opacity: 0.7 },
  author: { flexDirection: 'row', alignItems: 'center', gap: space.xs },
  name: { flexShrink: 1, color: colors.textDim, fontSize: typeScale.meta, fontWeight: '700' },
  nameMine: { color: 'rgba(255,255,255,0.9)' },
  text: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 17 },
  textMine: { color: 'rgba(255,255,255,0.78)' },
  gone: { fontStyle: 'italic' },
});
