import type { Size } from '../../platform/pictures';

/** A square part of a picture. */
export interface SquareCrop {
  readonly x: number;
  readonly y: number;
  readonly size: number;
}

/** The largest square in the middle. */
export function coverCrop({ w, h }: Size): SquareCrop {
  const size = Math.max(0, Math.min(w, h));
  return { x: Math.floor((w - size) / 2), y: Math.floor((h - size) / 2), size };
}

const whole = (value: number) => (Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0);

/** What the person chose, kept within the picture. */
export function clampCrop(chosen: SquareCrop, { w, h }: Size): SquareCrop {
  const size = Math.min(whole(chosen.size), whole(w), whole(h));
  return {
    x: Math.min(whole(chosen.x), whole(w) - size),
    y: Math.min(whole(chosen.y), whole(h) - size),
    size,
  };
}
