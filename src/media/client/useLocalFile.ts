import { useEffect, useState } from 'react';
import { useStore } from '../../state/hooks/useStore';
import type { Attachment } from '../../vocabulary/files/media';
import type { MediaClient } from './mediaClient';

type LocalFiles = Pick<MediaClient, 'subscribe' | 'isLocal' | 'fileOf'>;

/** The contents of an attachment; null while they aren't on this device. Give it the attachment of the message itself. */
export function useLocalFile(client: LocalFiles, attachment: Attachment, senderId: string): Blob | null {
  const isLocal = useStore({
    get: () => client.isLocal(attachment, senderId),
    subscribe: client.subscribe,
  });
  const [file, setFile] = useState<Blob | null>(null);
  useEffect(() => {
    if (!isLocal) return;
    let current = true;
    void client.fileOf(attachment, senderId).then((found) => {
      if (current) setFile(found);
    });
    return () => {
      current = false;
      setFile(null);
    };
  }, [client, attachment, senderId, isLocal]);
  return file;
}
