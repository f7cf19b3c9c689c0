// Pictures decoded, scaled and encoded by the browser, which does the heavy part off the page's thread.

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
  /** Rejects where the browser can't write that type. */
  encode(type: 'image/webp', quality: number): Promise<Blob>;
  /** Four bytes a pixel, row after row: red, green, blue and opacity. */
  pixels(): Uint8ClampedArray;
  close(): void;
}

export interface Pictures {
  /** As it is to be seen, whichever way the camera was held; rejects for what is no picture. */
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

/** Of something that the browser can already draw, or of a part of it. */
export function drawingOf(source: CanvasImageSource, { w, h }: Size, part?: Crop): Drawing {
  const canvas = new OffscreenCanvas(w, h);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('There is no memory for another picture');
  context.imageSmoothingQuality = 'high';
  if (part) context.drawImage(source, part.x, part.y, part.w, part.h, 0, 0, w, h);
  else context.drawImage(source, 0, 0, w, h);
  return {
    w,
    h,
    async encode(type, quality) {
      const encoded = await canvas.convertToBlob({ type, quality });
      // What it can't write becomes a PNG without a word.
      if (encoded.type !== type) throw new Error(`This browser writes no ${type}`);
      return encoded;
    },
    pixels: () => context.getImageData(0, 0, w, h).data,
    close() {
      // Its memory goes now, and not when the page is tidied next.
      canvas.width = 0;
      canvas.height = 0;
    },
  };
}

async function draw(picture: Blob, size: Size, crop?: Crop): Promise<Drawing> {
  // Scaled while it is decoded, so that the large picture never reaches the page.
  const whole = crop ? await sizeOf(picture) : size;
  const scale = crop ? Math.min(1, size.w / crop.w) : 1;
  const bitmap = await createImageBitmap(picture, {
    resizeWidth: Math.max(1, Math.round(whole.w * scale)),
    resizeHeight: Math.max(1, Math.round(whole.h * scale)),
    resizeQuality: 'high',
  });
  try {
    return drawingOf(
      bitmap,
      size,
      crop && { x: crop.x * scale, y: crop.y * scale, w: crop.w * scale, h: crop.h * scale },
    );
  } finally {
    bitmap.close();
  }
}

export const pictures: Pictures = { sizeOf, draw };
