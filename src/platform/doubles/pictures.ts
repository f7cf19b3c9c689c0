import type { Drawing, Pictures, Size } from '../mediaFiles/pictures';
import type { Videos } from '../mediaFiles/videos';

/** Stands for a picture or a video where nothing can decode one: its size as text, padded to `bytes`. */
export const fakePicture = ({ w, h }: Size, type: string, bytes = 100): File =>
  new File([`${w}x${h}`.padEnd(bytes)], `some.${type.split('/')[1]}`, { type });

async function sizeOf(picture: Blob): Promise<Size> {
  const [, w, h] = /^(\d+)x(\d+)/.exec(await picture.slice(0, 20).text()) ?? [];
  if (!w || !h) throw new Error('That is no picture');
  return { w: Number(w), h: Number(h) };
}

/** `encodedBytes` tells how large a picture becomes at a quality. */
export const drawing = (size: Size, encodedBytes: (quality: number) => number = () => 100): Drawing => ({
  ...size,
  encode: async (quality) => fakePicture(size, 'image/webp', encodedBytes(quality)),
  pixels: async () => new Uint8ClampedArray(size.w * size.h * 4).fill(200),
  close() {},
});

export const createFakePictures = (encodedBytes?: (quality: number) => number): Pictures => ({
  sizeOf,
  async draw(picture, size) {
    await sizeOf(picture);
    return drawing(size, encodedBytes);
  },
});

export const fakeVideos: Videos = {
  look: async (video) => ({ ...(await sizeOf(video)), durationMs: 60_000 }),
  poster: async (_video, size) => fakePicture(size, 'image/png'),
};
