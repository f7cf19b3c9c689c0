import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, markdown, space, typeScale } from '../../theme';
import { AnimatedEmoji } from '../animations/animatedEmoji';
import { DiceRoll } from '../animations/DiceRoll';
import { UploadingAlbum } from '../attach/UploadingAlbum';
import { MessageMarkdown } from '../body/MessageMarkdown';
import type { ThreadMessage } from '../conversation';
import type { PendingThreadRow } from '../list/unsentRows';
import { MediaAlbum } from '../media/MediaAlbum';
import { JUMBO_EMOJI_SIZES, type ShownContent, shownBody } from './messageRowRules';

interface MessageContentProps {
  readonly content: ShownContent;
  readonly message: ThreadMessage;
  readonly upload: PendingThreadRow['upload'];
  readonly selfUserId: string;
  readonly mine: boolean;
  /** Shown at the end of the text. */
  readonly time: ReactNode;
  /** The server has the message. */
  readonly isStored: boolean;
  readonly onLongPress?: () => void;
}

export function MessageContent(props: MessageContentProps) {
  const { content, message, upload, selfUserId, mine, time, isStored } = props;
  const { body, mentions } = message;
  const text = (
    <MessageMarkdown body={shownBody(message)} mentions={mentions} selfId={selfUserId} mine={mine} />
  );
  const album = upload ? <UploadingAlbum {...upload} /> : <MediaAlbum {...props} />;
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
          {album}
        </>
      );
    case 'media':
      return (
        <View style={styles.stack}>
          {body.trim() !== '' && text}
          {album}
        </View>
      );
    case 'emoji':
      return <AnimatedEmoji char={body.trim()} size={JUMBO_EMOJI_SIZES.lg} waits={mine && !isStored} />;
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

const styles = createStyles({
  unopened: { color: colors.textDim, fontSize: typeScale.title, lineHeight: 20, fontStyle: 'italic' },
  onBubble: { color: markdown.mine.text },
  red: { fontStyle: 'normal', fontWeight: '600' },
  redText: { color: colors.dangerText },
  stack: { gap: space.xs },
  withTime: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'flex-end', columnGap: space.sm },
  text: { flexShrink: 1, minWidth: 0 },
  time: { marginLeft: 'auto' },
});
