import type { Crop, Size } from './pictures';

const drawings = new Map<number, OffscreenCanvas>();

function held(id: number): OffscreenCanvas {
  const drawing = drawings.get(id);
  if (!drawing) throw new Error('The drawing is gone');
  return drawing;
}

/** All slow work on pictures. A drawing is held under its id until it is closed. */
export const drawingWork = {
  /** Scales the whole picture to `scaledTo`, and keeps only `part` of that. */
  async draw(id: number, picture: Blob, scaledTo: Size, size: Size, part: Crop): Promise<void> {
    // Scaled while it is decoded: the large one would fill the memory for as long as the small one is needed.
    const bitmap = await createImageBitmap(picture, {
      resizeWidth: scaledTo.w,
      resizeHeight: scaledTo.h,
      resizeQuality: 'high',
    });
    try {
      const canvas = new OffscreenCanvas(size.w, size.h);
      const context = canvas.getContext('2d');
      if (!context) throw new Error('There is no memory for another picture');
      context.imageSmoothingQuality = 'high';
      context.drawImage(bitmap, part.x, part.y, part.w, part.h, 0, 0, size.w, size.h);
      drawings.set(id, canvas);
    } finally {
      bitmap.close();
    }
  },
  async encodeDrawing(id: number, type: string, quality: number): Promise<Blob> {
    const encoded = await held(id).convertToBlob({ type, quality });
    // Instead of a type that it can't write, the browser gives a PNG without an error.
    if (encoded.type !== type) throw new Error(`This browser writes no ${type}`);
    return encoded;
  },
  drawingPixels(id: number): Uint8ClampedArray<ArrayBuffer> {
    const canvas = held(id);
    return canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data;
  },
  closeDrawing: (id: number): boolean => drawings.delete(id),
};
