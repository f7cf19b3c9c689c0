import type { CSSProperties } from 'react';
import { MAX_PIXELS } from '../../media/store/pixels';
import { onceLoaded } from '../onceLoaded';
import { colors } from '../theme';

interface CheckedPictureProps {
  readonly url: string;
  readonly size: number;
  readonly borderRadius: number;
  readonly onError: () => void;
}

const UNSEEN: CSSProperties = {
  position: 'absolute',
  top: 0,
  left: 0,
  objectFit: 'cover',
  backgroundColor: colors.bgInput,
  pointerEvents: 'none',
  visibility: 'hidden',
};

/**
 * A square picture from the server that somebody has uploaded. A file of a few kilobytes may need a gigabyte once
 * decoded, so the picture stays hidden until its size is known: the browser decodes only what is visible.
 */
export function CheckedPicture({ url, size, borderRadius, onError }: CheckedPictureProps) {
  const show = (image: HTMLImageElement) => {
    const pixels = image.naturalWidth * image.naturalHeight;
    if (pixels > 0 && pixels <= MAX_PIXELS) image.style.visibility = 'visible';
    else onError();
  };
  return (
    <img
      {...onceLoaded(show)}
      src={url}
      alt=""
      draggable={false}
      onError={onError}
      style={{ ...UNSEEN, width: size, height: size, borderRadius }}
    />
  );
}
