import type { CSSProperties } from 'react';

interface PictureProps {
  readonly url: string;
  /** "cover" fills its place and cuts what is too much, "contain" shows the whole picture. */
  readonly fit: 'cover' | 'contain';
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

/** Fills its parent. The browser decodes it away from the page, so that a list goes on scrolling. */
export const Picture = ({ url, fit, onError }: PictureProps) => (
  <img
    src={url}
    alt=""
    decoding="async"
    draggable={false}
    onError={onError}
    style={{ ...BASE, objectFit: fit }}
  />
);
