import { type CSSProperties, useState } from 'react';
import { onceLoaded } from '../../onceLoaded';
import { colors } from '../../theme';

interface PictureProps {
  readonly url: string;
  /** "cover" fills the place and crops the picture, "contain" shows all of it. */
  readonly fit: 'cover' | 'contain';
  /** The picture may have transparent parts, which need a background. */
  readonly isTransparent?: boolean;
  readonly onError?: () => void;
}

const BASE: CSSProperties = {
  position: 'absolute',
  inset: 0,
  width: '100%',
  height: '100%',
  // Beneath the outline that shows the focus of the surrounding view.
  zIndex: -1,
  // The surrounding view takes the touches: a long press on the image itself would open the browser's own menu.
  pointerEvents: 'none',
};

/** A background of the size at which the picture is drawn, which may be smaller than its place. */
const groundFor = ({ naturalWidth: w, naturalHeight: h }: HTMLImageElement, fit: PictureProps['fit']) => {
  const sheet = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${w} ${h}"><path fill="${colors.pictureGround}" d="M0 0h${w}v${h}H0z"/></svg>`;
  return `center / ${fit} no-repeat url("data:image/svg+xml,${encodeURIComponent(sheet)}")`;
};

/** Fills its parent. The browser decodes the picture outside the page's thread, so that a list goes on scrolling. */
export function Picture({ url, fit, isTransparent = false, onError }: PictureProps) {
  const [ground, setGround] = useState<string>();
  const layGround = async (image: HTMLImageElement) => {
    // The background waits until the picture can be drawn, since it covers the placeholder.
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
