import type { PreparedFile, PreparedImage } from '../types';

const contents = (bytes: number) => new Blob([new Uint8Array(bytes)]);
const base = (id: string, bytes: number) => ({ id, file: contents(bytes), bytes, sha256: 'a'.repeat(64) });

export const preparedImage = (id: string, bytes = 100): PreparedImage => ({
  ...base(id, bytes),
  name: `${id}.webp`,
  mime: 'image/webp',
  w: 40,
  h: 30,
  blurhash: 'hash',
});

export const preparedVideo = (id: string, bytes = 100): PreparedFile => ({
  ...base(id, bytes),
  kind: 'file',
  name: `${id}.mp4`,
  mime: 'video/mp4',
  video: { w: 640, h: 360, durationMs: 1000, blurhash: 'hash' },
});
