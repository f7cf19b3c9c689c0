import { View } from 'react-native';
import { directCountdownUntil } from '../../../media/direct/directViews';
import type { DirectView } from '../../../media/types';
import { useDirectClock } from '../../../state/hooks/useDirectClock';
import { useStore } from '../../../state/hooks/useStore';
import { formatBytes } from '../../../vocabulary/bytes';
import { directTileCopy } from '../../../vocabulary/files/directTile';
import type { Attachment } from '../../../vocabulary/files/media';
import { safeFileName } from '../../../vocabulary/files/mediaFiles';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import type { IconName } from '../../Icon';
import { useConversation, useThread } from '../threadContext';
import { Card } from './FileCard';
import { FileHead, fileButtons, ProgressTrack } from './filePieces';
import { useMedia, useMediaName } from './useMedia';

const FACES: ReadonlyMap<string, { readonly word: string; readonly icon: IconName }> = new Map([
  ['image', { word: 'Picture', icon: 'image' }],
  ['video', { word: 'Video', icon: 'video' }],
]);
const FILE = { word: 'File', icon: 'file' } as const;

interface DirectCardProps {
  readonly attachment: Attachment;
  readonly senderId: string;
}

/** An attachment that is only sent directly and is not on this device: says where it is, and how to get it. */
export function DirectCard({ attachment, senderId }: DirectCardProps) {
  const { client, direct } = useMedia();
  const { conversation } = useThread();
  const { mediaId, kind } = attachment;
  const view = useStore({
    get: () => direct.directView(mediaId),
    subscribe: (listener) => direct.onDirect(() => listener()),
  });
  const senderName = useConversation(({ people }) => people.resolveAuthor(senderId)?.name ?? '');
  const isOwn = senderId === conversation.selfUserId;
  const comesByItself = useConversation(() => client.takesDirect({ ...attachment, senderId }));
  const senderOnPhoneOnly = useConversation(() => client.senderOnPhoneOnly(senderId));
  // Files don't ask for a tap, since nobody expects them to come by themselves.
  const waitsForTap = view.state === 'waiting' && !isOwn && kind !== 'file' && !comesByItself;
  const state = waitsForTap ? 'tap' : view.state;
  const now = useDirectClock(directCountdownUntil(view));
  const { label, action } = directTileCopy(
    state,
    { senderName, self: isOwn, senderOnPhoneOnly },
    view.progress ?? undefined,
    view.failed,
    optionsOf(view, now),
  );
  const { word, icon } = FACES.get(kind) ?? FILE;
  const name = useMediaName(attachment);
  const title = name ? safeFileName(name) : word;
  const { progress } = view;
  const get = () => conversation.ref && direct.wantDirect(mediaId, conversation.ref);
  return (
    <Card testID={`media-direct-card-${state ?? 'unknown'}`} style={styles.card}>
      <FileHead
        icon={icon}
        name={title}
        status={`${formatBytes(attachment.bytes)} · ${label}`}
        statusStyle={styles.status}
      />
      {state === 'sending' && progress !== null && (
        <ProgressTrack label={`Receiving ${title}`} fraction={Math.min(1, Math.max(0, progress))} />
      )}
      {action === 'want' && (
        <View style={fileButtons}>
          <ActionButton
            onBubble
            small
            label="Get"
            spoken={`Get ${title}`}
            testID="media-direct-get"
            onPress={get}
          />
        </View>
      )}
    </Card>
  );
}

const optionsOf = ({ eta, failReason, failOwn, retryAt, pausedAt }: DirectView, now: number) => ({
  eta: eta ?? undefined,
  failReason: failReason ?? undefined,
  failOwn,
  retryAt: retryAt ?? undefined,
  pausedAt: pausedAt ?? undefined,
  now,
});

const styles = createStyles({
  card: { borderWidth: 1, borderStyle: 'dashed', borderColor: 'rgba(255,255,255,0.3)' },
  status: { color: 'rgba(255,255,255,0.75)' },
});
