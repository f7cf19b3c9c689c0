import { useEffect, useState } from 'react';
import { type PictureManner, type PictureSubject, ShownPicture } from '../../../media/viewer/shownPicture';
import { systemClock } from '../../../platform/clock';
import { useHeldPicture } from '../../../state/hooks/useHeldPicture';
import { useStore } from '../../../state/hooks/useStore';
import type { Attachment } from '../../../vocabulary/files/media';
import type { ConversationMedia } from '../conversation';
import { useThread } from '../threadContext';

/** For components that show attachments, which exist only in conversations with media. */
export function useMedia(): ConversationMedia {
  const { media } = useThread().conversation;
  if (!media) throw new Error('This conversation has no media');
  return media;
}

/** The name of an item. One that was sent directly has its name on this device's disk, which is read after the start. */
export function useMediaName(attachment: Attachment): string {
  const { client } = useMedia();
  return useStore({ get: () => client.nameOf(attachment), subscribe: client.subscribe });
}

/** Loads a picture while the component is mounted. The component needs the media id as its `key`. */
export function useShownPicture(subject: PictureSubject, manner: PictureManner): ShownPicture {
  const media = useMedia();
  const [picture] = useState(
    () =>
      new ShownPicture(subject, manner, {
        ...media,
        canRequest: () => media.offers().canRequest,
        clock: systemClock,
      }),
  );
  useEffect(() => picture.start(), [picture]);
  return picture;
}

/** The URL of such a picture, once it can be shown. */
export function usePictureAddress(
  { attachment, senderId }: PictureSubject,
  file: Blob | null,
): string | null {
  const { client } = useMedia();
  return useHeldPicture(attachment.mediaId, file, client.isLocal(attachment, senderId));
}
