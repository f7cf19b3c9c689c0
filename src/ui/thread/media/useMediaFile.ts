import { useEffect, useState } from 'react';
import { ShownFile } from '../../../media/viewer/shownFile';
import { useStore } from '../../../state/hooks/useStore';
import { SAVE_NOTICES } from '../../../vocabulary/files/handingOn';
import type { Attachment } from '../../../vocabulary/files/media';
import { useMedia } from './useMedia';

/** The state of a file or video of a message, and what can be done with it. */
export function useMediaFile(attachment: Attachment, senderId: string) {
  const media = useMedia();
  const { client } = media;
  const [file] = useState(() => new ShownFile(attachment, senderId, media));
  useEffect(() => file.start(), [file]);
  const [note, setNote] = useState<string | null>(null);
  const fraction = useStore(client.progress, (all) => all.get(attachment.mediaId) ?? 0);
  return {
    state: useStore(file),
    percent: Math.round(fraction * 100),
    /** The result of the last action, for the person to read. */
    note,
    download() {
      setNote(null);
      void file.download();
    },
    cancel: file.cancel,
    async open() {
      const outcome = await client.open(attachment, senderId);
      if (outcome) return setNote(outcome === 'saved' ? SAVE_NOTICES.saved : null);
      // The browser may have deleted the file.
      const isHere = client.isLocal(attachment, senderId);
      setNote(isHere ? 'No app on this phone can open this file.' : SAVE_NOTICES.unavailable);
    },
    save: async () => setNote(SAVE_NOTICES[await client.save(attachment, senderId)]),
  };
}
