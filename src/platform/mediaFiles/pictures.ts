// Pictures decoded, scaled and encoded by the browser, away from the page.
import { createBulkRunner } from '../webWorker/bulkRunner';

const run = createBulkRunner();

export interface Size {
  readonly w: number;
  readonly h: number;
}

/** A part of a picture, in its own pixels. */
export interface Crop extends Size {
  readonly x: number;
  readonly y: number;
}

/** A picture at its new size, held in memory until it is closed. */
export interface Drawing extends Size {
  /** Gives a WebP, or a JPEG where the browser can't write one. */
  encode(quality: number): Promise<Blob>;
  /** Four bytes a pixel, row after row: red, green, blue and opacity. */
  pixels(): Promise<Uint8ClampedArray>;
  close(): void;
}

export interface Pictures {
  /** The size as the picture is seen, whichever way the camera was held; rejects for what is no picture. */
  sizeOf(picture: Blob): Promise<Size>;
  /** Draws it, or a part of it, at that size. */
  draw(picture: Blob, size: Size, crop?: Crop): Promise<Drawing>;
}

/** The size is known from the first bytes; nothing is decoded for it. */
async function sizeOf(picture: Blob): Promise<Size> {
  const image = new Image();
  const address = URL.createObjectURL(picture);
  try {
    await new Promise((resolve, reject) => {
      image.onload = resolve;
      image.onerror = () => reject(new Error('That is no picture'));
      image.src = address;
    });
    return { w: image.naturalWidth, h: image.naturalHeight };
  } finally {
    image.src = '';
    URL.revokeObjectURL(address);
  }
}

let lastDrawing = 0;

async function draw(picture: Blob, size: Size, crop?: Crop): Promise<Drawing> {
  lastDrawing++;
  const id = lastDrawing;
  const whole = crop ? await sizeOf(picture) : size;
  const scale = crop ? Math.min(1, size.w / crop.w) : 1;
  const scaled = (length: number) => Math.max(1, Math.round(length * scale));
  const { x, y, w, h } = crop ?? { x: 0, y: 0, ...size };
  const part = { x: x * scale, y: y * scale, w: w * scale, h: h * scale };
  await run('draw', id, picture, { w: scaled(whole.w), h: scaled(whole.h) }, size, part);
  return {
    ...size,
    encode: (quality) => run('encodeDrawing', id, quality),
    pixels: () => run('drawingPixels', id),
    close: () => void run('closeDrawing', id),
  };
}

export const pictures: Pictures = { sizeOf, draw };
