import { type CSSProperties, useState } from 'react';
import { onceLoaded } from '../../onceLoaded';
import { colors } from '../../theme';

interface PictureProps {
  readonly url: string;
  /** "cover" fills its place and cuts what is too much, "contain" shows the whole picture. */
  readonly fit: 'cover' | 'contain';
  /** It may be seen through in places, and gets a ground of its own there. */
  readonly isTransparent?: boolean;
  readonly onError?: () => void;
}

const BASE: CSSProperties = {
  position: 'absolute',
  inset: 0,
  width: '100%',
  height: '100%',
  // What lies around it takes the touches: a held picture would call the browser's own menu.
  pointerEvents: 'none',
};

/** As large as the picture is drawn, not as its place. */
const groundFor = ({ naturalWidth: w, naturalHeight: h }: HTMLImageElement, fit: PictureProps['fit']) => {
  const sheet = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${w} ${h}"><path fill="${colors.pictureGround}" d="M0 0h${w}v${h}H0z"/></svg>`;
  return `center / ${fit} no-repeat url("data:image/svg+xml,${encodeURIComponent(sheet)}")`;
};

/** Fills its parent. The browser decodes it away from the page, so that a list goes on scrolling. */
export function Picture({ url, fit, isTransparent = false, onError }: PictureProps) {
  const [ground, setGround] = useState<string>();
  const layGround = async (image: HTMLImageElement) => {
    // Not a moment before the picture is seen: it covers what stands there until then.
    await image.decode().catch(() => {});
    setGround(groundFor(image, fit));
  };
  return (
    <img
      src={url}
      alt=""
      decoding="async"
      draggable={false}
      {...(isTransparent && onceLoaded(layGround))}
      onError={onError}
      style={{ ...BASE, objectFit: fit, background: ground }}
    />
  );
}
