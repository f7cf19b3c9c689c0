import { useEffect, useState } from 'react';
import { createObjectUrl } from '../../platform/storage/objectUrl';

/** The URL at which a picture or player finds the file, valid for as long as the component shows it. */
export function useObjectUrl(file: Blob | null): string | null {
  const [shown, setShown] = useState<{ readonly file: Blob; readonly url: string } | null>(null);
  useEffect(() => {
    if (!file) return;
    const { url, release } = createObjectUrl(file);
    setShown({ file, url });
    return release;
  }, [file]);
  // The URL of the file before is no longer valid.
  return shown && shown.file === file ? shown.url : null;
}
