import { useEffect, useState } from 'react';
import { type PictureManner, type PictureSubject, ShownPicture } from '../../../media/viewer/shownPicture';
import { systemClock } from '../../../platform/clock';
import type { ConversationMedia } from '../conversation';
import { useThread } from '../threadContext';

/** For what shows attachments, which only stand in conversations that have them. */
export function useMedia(): ConversationMedia {
  const { media } = useThread().conversation;
  if (!media) throw new Error('This conversation has no media');
  return media;
}

/** A picture for as long as the component stands: give the component its media id as its `key`. */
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
