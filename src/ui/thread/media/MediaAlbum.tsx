import { type ReactNode, useMemo } from 'react';
import { View } from 'react-native';
import { patch } from '../../../state/store';
import {
  type Attachment,
  imageAttachments,
  isKnownAttachmentKind,
  MAX_MEDIA_ATTACHMENTS_PER_MSG,
} from '../../../vocabulary/files/media';
import { isDirectAttachment } from '../../../vocabulary/files/retention';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import type { ThreadMessage } from '../conversation';
import { useThread } from '../threadContext';
import { albumGrid } from './albumGrid';
import { DirectAlbum } from './DirectAlbum';
import { FileCard, UnknownCard } from './FileCard';
import { GridRow, mediaAlbum } from './GridRow';
import { MediaTile } from './MediaTile';
import { VideoTile } from './VideoTile';

interface MediaAlbumProps {
  readonly message: ThreadMessage;
  /** The server has the message. */
  readonly isStored: boolean;
  readonly onLongPress?: () => void;
}

/** The attachments that are drawn. A message from another app may have more than the limit. */
export const drawnAttachments = (attachments: readonly Attachment[] = []): readonly Attachment[] =>
  attachments.slice(0, MAX_MEDIA_ATTACHMENTS_PER_MSG);

/** The pictures, videos and files of a message. */
export function MediaAlbum(props: MediaAlbumProps) {
  const { message } = props;
  const { attachments } = message;
  const drawn = useMemo(() => drawnAttachments(attachments), [attachments]);
  if (drawn.length === 0) return null;
  const draw = (shown: readonly Attachment[]): ReactNode => <Attachments {...props} shown={shown} />;
  return drawn.every(isDirectAttachment) ? (
    <DirectAlbum attachments={drawn} message={message}>
      {draw}
    </DirectAlbum>
  ) : (
    draw(drawn)
  );
}

interface AttachmentsProps extends MediaAlbumProps {
  readonly shown: readonly Attachment[];
}

/** Pictures first, then everything else in its order. */
function Attachments({ message, isStored, onLongPress, shown }: AttachmentsProps) {
  const { state, conversation } = useThread();
  const { fromUserId: senderId } = message;
  const others = shown.filter(({ kind }) => kind !== 'image');
  return (
    <View style={[mediaAlbum, styles.album]}>
      {albumGrid(imageAttachments(shown)).map((row) => (
        <GridRow key={row.tiles[0]!.item.mediaId} row={row}>
          {(attachment, place) => (
            <MediaTile
              key={attachment.mediaId}
              attachment={attachment}
              senderId={senderId}
              conversationRef={conversation.ref}
              messageId={isStored ? message.id : undefined}
              loadsByItself
              onOpen={() => patch(state, { picture: { message, mediaId: attachment.mediaId } })}
              onLongPress={onLongPress}
              style={place}
            />
          )}
        </GridRow>
      ))}
      {others.map((attachment) => {
        const { mediaId, kind, name } = attachment;
        if (!isKnownAttachmentKind(attachment)) return <UnknownCard key={mediaId} name={name} />;
        const Item = kind === 'video' ? VideoTile : FileCard;
        return <Item key={mediaId} attachment={attachment} message={message} onLongPress={onLongPress} />;
      })}
    </View>
  );
}

const styles = createStyles({ album: { marginTop: space.xs } });
