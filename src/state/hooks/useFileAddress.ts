import { useEffect, useState } from 'react';
import { createFileAddress } from '../../platform/fileAddress';

/** Where a picture or player finds a file, for as long as the component shows it. */
export function useFileAddress(file: Blob | null): string | null {
  const [shown, setShown] = useState<{ readonly file: Blob; readonly url: string } | null>(null);
  useEffect(() => {
    if (!file) return;
    const { url, release } = createFileAddress(file);
    setShown({ file, url });
    return release;
  }, [file]);
  // That of another file is gone already.
  return shown && shown.file === file ? shown.url : null;
}
