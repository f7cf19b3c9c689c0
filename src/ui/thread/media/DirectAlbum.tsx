import { type ReactNode, useEffect, useRef } from 'react';
import { View } from 'react-native';
import { announce } from '../../../platform/screen/announce';
import { useStore } from '../../../state/hooks/useStore';
import { directLineSpoken } from '../../../vocabulary/files/directTile';
import type { Attachment } from '../../../vocabulary/files/media';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { space, typeScale } from '../../theme';
import type { ConversationMedia, ThreadMessage } from '../conversation';
import { useConversation, useThread } from '../threadContext';
import { DirectCard } from './DirectCard';
import { directMessageLine } from './directDelivery';
import { useMedia } from './useMedia';

interface DirectAlbumProps {
  readonly attachments: readonly Attachment[];
  readonly message: ThreadMessage;
  /** Draws the attachments that are on this device. */
  readonly children: (local: readonly Attachment[]) => ReactNode;
}

/**
 * Attachments that go directly from phone to phone, and are never stored on the server. Those that have not arrived are
 * shown as cards.
 */
export function DirectAlbum({ attachments, message, children }: DirectAlbumProps) {
  const { client } = useMedia();
  const { fromUserId: senderId } = message;
  const isHere = (attachment: Attachment) => client.isLocal(attachment, senderId);
  // A string, which only changes when an attachment arrives or is removed.
  const here = useStore({
    get: () => attachments.map((attachment) => (isHere(attachment) ? '1' : '0')).join(''),
    subscribe: client.subscribe,
  });
  useDirectWatch(attachments);
  const local = attachments.filter((_, at) => here[at] === '1');
  const mine = useThread().conversation.selfUserId === senderId;
  return (
    <>
      {local.length > 0 && children(local)}
      {attachments.map(
        (attachment, at) =>
          here[at] === '0' && (
            <DirectCard key={attachment.mediaId} attachment={attachment} senderId={senderId} />
          ),
      )}
      {mine && <DeliveryLine attachments={attachments} holdsBytesHere={local.length > 0} />}
    </>
  );
}

/** Keeps the transfers of these attachments running while the message is shown, and announces their progress. */
function useDirectWatch(attachments: readonly Attachment[]): void {
  const { direct, client } = useMedia();
  const { ref } = useThread().conversation;
  useEffect(() => {
    if (!ref) return;
    const ways = attachments.map((attachment) => watch(attachment, { direct, client }, ref));
    return () => {
      for (const leave of ways) leave();
    };
  }, [attachments, direct, client, ref]);
}

function watch(
  attachment: Attachment,
  { direct, client }: Pick<ConversationMedia, 'direct' | 'client'>,
  ref: Parameters<ConversationMedia['direct']['watchDirect']>[1],
): () => void {
  const { mediaId } = attachment;
  let last = direct.directView(mediaId).state;
  const stopListening = direct.onDirect((id) => {
    if (id !== mediaId) return;
    const before = last;
    last = direct.directView(mediaId).state;
    if (last === before) return;
    const name = client.nameOf(attachment) || 'Attachment';
    if (last === 'sending') announce(`Receiving ${name}`);
    else if (before !== 'sending') return;
    else if (last === 'delivered') announce(`${name} received`);
    else if (last === 'waiting') announce(`${name} didn’t arrive — it will be tried again`);
  });
  const stopWatching = direct.watchDirect(mediaId, ref);
  return () => {
    stopListening();
    stopWatching();
  };
}

interface DeliveryLineProps {
  readonly attachments: readonly Attachment[];
  readonly holdsBytesHere: boolean;
}

/** How far the delivery of an own message has come. */
function DeliveryLine({ attachments, holdsBytesHere }: DeliveryLineProps) {
  const { direct } = useMedia();
  const { ref } = useThread().conversation;
  const resolveAuthor = useConversation(({ people }) => people.resolveAuthor);
  const line = useStore({
    get: () =>
      directMessageLine(
        attachments.map(({ mediaId }) => direct.directView(mediaId)),
        {
          nameOf: (userId) => resolveAuthor(userId)?.name ?? '',
          isGroup: ref?.startsWith('group:') ?? false,
          holdsBytesHere,
        },
      ),
    subscribe: (listener) => direct.onDirect(() => listener()),
  });
  const spoken = line && directLineSpoken(line);
  const told = useRef(spoken);
  useEffect(() => {
    if (spoken && told.current && spoken !== told.current) announce(spoken);
    if (spoken) told.current = spoken;
  }, [spoken]);
  if (!line) return null;
  return (
    <View testID="media-direct-line" style={styles.line}>
      <Icon name="send" size={12} color={FAINT} />
      <Text style={styles.text}>{line}</Text>
    </View>
  );
}

/** For the coloured bubble of an own message. */
const FAINT = 'rgba(255,255,255,0.85)';

const styles = createStyles({
  line: { flexDirection: 'row', alignItems: 'center', gap: 6, marginTop: space.xs },
  text: { flexShrink: 1, color: FAINT, fontSize: typeScale.meta, lineHeight: 16 },
});
