import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { ATTACHMENT_PREVIEW } from '../../../vocabulary/chat/previews';
import { Text } from '../../Text';
import { colors, markdown, space, typeScale } from '../../theme';
import { MessageMarkdown } from '../body/MessageMarkdown';
import type { PendingThreadRow } from '../list/unsentRows';
import { mediaSlots } from '../media/mediaSlots';
import { AnimatedEmoji } from '../scenes/animatedEmoji';
import { DiceRoll } from '../scenes/DiceRoll';
import { useThread } from '../threadContext';
import type { ThreadMessage } from '../threadTypes';
import {
  type MessageContent as Content,
  JUMBO_EMOJI_SIZES,
  type RowSurroundings,
  shownBody,
} from './messageRowRules';

interface MessageContentProps {
  readonly content: Content;
  readonly message: ThreadMessage;
  readonly upload?: PendingThreadRow['upload'];
  readonly around: RowSurroundings;
  readonly mine: boolean;
  /** The server knows the message. */
  readonly isSent: boolean;
  /** Stands at the end of the text. */
  readonly time: ReactNode;
  readonly onLongPress?: () => void;
}

/** What a message says, or shows. */
export function MessageContent(props: MessageContentProps) {
  const { content, message, upload, around, mine, time } = props;
  const { body, mentions } = message;
  const text = (
    <MessageMarkdown body={shownBody(message)} mentions={mentions} selfId={around.selfUserId} mine={mine} />
  );
  switch (content.kind) {
    case 'unopened':
      return (
        <Text
          style={[
            styles.unopened,
            mine && styles.onBubble,
            content.tone === 'red' && styles.red,
            content.tone === 'red' && !mine && styles.redText,
          ]}
        >
          {body}
        </Text>
      );
    case 'dice':
      return (
        <>
          <DiceRoll dice={content.dice} messageId={message.id} ts={message.ts} />
          <Album {...props} />
        </>
      );
    case 'upload':
      return (
        <View style={styles.stack}>
          {body.trim() !== '' && text}
          {upload && <Upload upload={upload} />}
        </View>
      );
    case 'media':
      return (
        <View style={styles.stack}>
          {body.trim() !== '' && text}
          <Album {...props} />
        </View>
      );
    case 'emoji':
      return <AnimatedEmoji char={body.trim()} size={JUMBO_EMOJI_SIZES.lg} />;
    case 'emojis':
      return <Text style={{ fontSize: content.size, lineHeight: content.size * 1.15 }}>{body.trim()}</Text>;
    case 'text':
      if (!time) return text;
      return (
        <View style={styles.withTime}>
          <View style={styles.text}>{text}</View>
          <View style={styles.time}>{time}</View>
        </View>
      );
  }
}

function Upload({ upload }: { upload: NonNullable<PendingThreadRow['upload']> }) {
  const { composerKey } = useThread();
  const { UploadingAlbum } = mediaSlots;
  if (!UploadingAlbum) return <Unseen count={upload.items.length} />;
  return <UploadingAlbum items={upload.items} sendKey={composerKey} />;
}

function Album({ message, around, isSent, onLongPress }: MessageContentProps) {
  const { attachments = [], fromUserId, fromKind, id } = message;
  const { MediaAlbum } = mediaSlots;
  if (attachments.length === 0) return null;
  if (!MediaAlbum) return <Unseen count={attachments.length} />;
  return (
    <MediaAlbum
      attachments={attachments}
      senderId={fromUserId}
      conversationRef={around.conversationRef}
      messageId={isSent ? id : undefined}
      senderName={around.resolveAuthor?.(fromUserId, fromKind)?.name ?? ''}
      selfId={around.selfUserId}
      nameOf={(userId) => around.resolveAuthor?.(userId)?.name ?? ''}
      onLongPress={onLongPress}
    />
  );
}

const Unseen = ({ count }: { count: number }) => (
  <Text style={styles.unseen}>{count > 1 ? `${ATTACHMENT_PREVIEW} × ${count}` : ATTACHMENT_PREVIEW}</Text>
);

const styles = StyleSheet.create({
  unopened: { color: colors.textDim, fontSize: typeScale.title, lineHeight: 20, fontStyle: 'italic' },
  onBubble: { color: markdown.mine.text },
  red: { fontStyle: 'normal', fontWeight: '600' },
  redText: { color: colors.dangerText },
  stack: { gap: space.xs },
  unseen: { color: colors.text, fontSize: typeScale.title, lineHeight: 20 },
  withTime: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'flex-end', columnGap: space.sm },
  text: { flexShrink: 1, minWidth: 0 },
  time: { marginLeft: 'auto' },
});
