import type { Crop, Size } from '../mediaFiles/pictures';

const drawings = new Map<number, OffscreenCanvas>();

function held(id: number): OffscreenCanvas {
  const drawing = drawings.get(id);
  if (!drawing) throw new Error('The drawing is gone');
  return drawing;
}

function encodeJpeg(drawing: OffscreenCanvas, quality: number): Promise<Blob> {
  // A JPEG has no transparency, and what was transparent would turn black.
  const context = drawing.getContext('2d')!;
  context.globalCompositeOperation = 'destination-over';
  context.fillStyle = 'white';
  context.fillRect(0, 0, drawing.width, drawing.height);
  return drawing.convertToBlob({ type: 'image/jpeg', quality });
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
  async encodeDrawing(id: number, quality: number): Promise<Blob> {
    const drawing = held(id);
    const encoded = await drawing.convertToBlob({ type: 'image/webp', quality });
    // Safari writes no WebP: it gives a PNG instead, without an error.
    return encoded.type === 'image/webp' ? encoded : encodeJpeg(drawing, quality);
  },
  drawingPixels(id: number): Uint8ClampedArray<ArrayBuffer> {
    const canvas = held(id);
    return canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data;
  },
  closeDrawing: (id: number): boolean => drawings.delete(id),
};
