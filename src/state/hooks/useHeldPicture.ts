import { useEffect, useState } from 'react';
import { heldPicture, holdPicture } from '../../platform/mediaFiles/pictureCache';

/**
 * The URL of a picture, once its file is there. One that was shown lately has it from the first frame, so that no
 * placeholder flashes up, unless `isKept` says that it is no longer on this device.
 */
export function useHeldPicture(key: string | Blob, file: Blob | null, isKept = true): string | null {
  const [url, setUrl] = useState(() => {
    if (file) return holdPicture(key, file);
    return isKept ? heldPicture(key) : null;
  });
  useEffect(() => {
    if (file) setUrl(holdPicture(key, file));
  }, [key, file]);
  return url;
}
