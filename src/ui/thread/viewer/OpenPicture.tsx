import { patch } from '../../../state/store';
import { pendingNonceOf } from '../../../vocabulary/chat/pendingRows';
import { imageAttachments } from '../../../vocabulary/files/media';
import { isDirectAttachment } from '../../../vocabulary/files/retention';
import { drawnAttachments } from '../media/MediaAlbum';
import { useThread, useThreadState } from '../threadContext';
import { Lightbox } from './Lightbox';

/** The pictures of a message in full screen, beginning with the one that was pressed. */
export function OpenPicture() {
  const { state, conversation } = useThread();
  const opened = useThreadState(({ picture }) => picture);
  if (!opened) return null;
  const { message, mediaId } = opened;
  const attachments = imageAttachments(drawnAttachments(message.attachments)).filter(
    // The server never has a direct-only picture. If it has not arrived yet, its card in the message says how to get
    // it.
    (attachment) =>
      !isDirectAttachment(attachment) || conversation.media?.client.isLocal(attachment, message.fromUserId),
  );
  const isStored = pendingNonceOf(message.id) === undefined;
  return (
    <Lightbox
      pictures={attachments.map((attachment) => ({
        attachment,
        senderId: message.fromUserId,
        conversationRef: conversation.ref,
        messageId: isStored ? message.id : undefined,
      }))}
      first={Math.max(
        0,
        attachments.findIndex((attachment) => attachment.mediaId === mediaId),
      )}
      onClose={() => patch(state, { picture: null })}
    />
  );
}
