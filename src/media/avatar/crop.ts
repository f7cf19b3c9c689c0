import type { Size } from '../../platform/mediaFiles/pictures';

/** Width and height of a profile picture, in pixels. */
export const AVATAR_EDGE = 256;

/** A square part of a picture, in its pixels. */
export interface SquareCrop {
  readonly x: number;
  readonly y: number;
  readonly size: number;
}

/** Lets the person choose the square; null when they cancel. */
export type ChooseSquare = (picture: Blob, size: Size) => Promise<SquareCrop | null>;

const between = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** The largest square in the middle. */
export function coverCrop({ w, h }: Size): SquareCrop {
  const size = Math.min(w, h);
  return { x: (w - size) / 2, y: (h - size) / 2, size };
}

/** Moves the picture beneath the square and enlarges it, as far as it fills the square and stays sharp. */
export function shiftCrop(
  crop: SquareCrop,
  { x, y, zoom }: { readonly x: number; readonly y: number; readonly zoom: number },
  picture: Size,
): SquareCrop {
  const most = coverCrop(picture).size;
  const size = between(crop.size / zoom, Math.min(AVATAR_EDGE, most), most);
  const growth = (size - crop.size) / 2;
  return {
    x: between(crop.x - growth - x, 0, picture.w - size),
    y: between(crop.y - growth - y, 0, picture.h - size),
    size,
  };
}
