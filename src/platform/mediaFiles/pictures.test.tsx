import { expect, test, vi } from 'vitest';
import { drawingWork } from '../webWorker/drawingWork';
import { pictures } from './pictures';

/** Red on the left, blue on the right. */
async function twoColours(w: number, h: number, type: string): Promise<Uint8Array<ArrayBuffer>> {
  const canvas = new OffscreenCanvas(w, h);
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#f00';
  context.fillRect(0, 0, w / 2, h);
  context.fillStyle = '#00f';
  context.fillRect(w / 2, 0, w / 2, h);
  return new Uint8Array(await (await canvas.convertToBlob({ type, quality: 1 })).arrayBuffer());
}

const colourAt = (pixels: Uint8ClampedArray, index: number) => {
  const [red = 0, , blue = 0] = pixels.subarray(index * 4);
  return red > blue ? 'red' : 'blue';
};

/** The Exif data of a camera that was held upright: turn the picture a quarter to the right. */
const UPRIGHT = Uint8Array.from(
  [
    [0xff, 0xe1, 0, 34, 0x45, 0x78, 0x69, 0x66, 0, 0],
    [0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0],
  ].flat(),
);

test('a picture taken upright is drawn upright, at the size asked for', async () => {
  const jpeg = await twoColours(400, 200, 'image/jpeg');
  const photo = new Blob([jpeg.subarray(0, 2), UPRIGHT, jpeg.subarray(2)]);
  expect(await pictures.sizeOf(photo)).toEqual({ w: 200, h: 400 });

  const drawing = await pictures.draw(photo, { w: 20, h: 40 });
  const pixels = await drawing.pixels();
  expect([colourAt(pixels, 0), colourAt(pixels, 20 * 40 - 1)]).toEqual(['red', 'blue']);
  const sent = await drawing.encode(0.8);
  expect(sent.type).toBe('image/webp');
  expect(await pictures.sizeOf(sent)).toEqual({ w: 20, h: 40 });

  const part = await pictures.draw(photo, { w: 10, h: 10 }, { x: 0, y: 200, w: 200, h: 200 });
  expect(colourAt(await part.pixels(), 0)).toBe('blue');
});

test('what is no picture is refused', async () => {
  const text = new Blob(['hello'], { type: 'image/png' });
  await expect(pictures.sizeOf(text)).rejects.toThrow();
  await expect(pictures.draw(text, { w: 1, h: 1 })).rejects.toThrow();
});

test('where the browser writes no WebP, a picture becomes a JPEG, white where it was transparent', async () => {
  const canvas = new OffscreenCanvas(4, 4);
  canvas.getContext('2d');
  const transparent = await canvas.convertToBlob();
  const { convertToBlob } = OffscreenCanvas.prototype;
  const write = vi.spyOn(OffscreenCanvas.prototype, 'convertToBlob').mockImplementation(function (
    this: OffscreenCanvas,
    { type, quality } = {},
  ) {
    return convertToBlob.call(this, { type: type === 'image/webp' ? 'image/png' : type, quality });
  });
  const size = { w: 4, h: 4 };
  await drawingWork.draw(0, transparent, size, size, { x: 0, y: 0, ...size });
  const sent = await drawingWork.encodeDrawing(0, 0.8);
  write.mockRestore();
  expect(sent.type).toBe('image/jpeg');
  const pixels = await (await pictures.draw(sent, size)).pixels();
  expect(Math.min(...pixels)).toBeGreaterThan(250);
});
