import { crc32, deflateSync } from 'node:zlib';

type Color = readonly [red: number, green: number, blue: number];

function chunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type), data]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  sum.writeUInt32BE(crc32(named));
  return Buffer.concat([length, named, sum]);
}

/** Encodes a picture as a PNG file. */
export function png(w: number, h: number, colorAt: (x: number, y: number) => Color): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(w, 0);
  header.writeUInt32BE(h, 4);
  // Eight bits each of red, green and blue.
  header.set([8, 2], 8);
  const rows = Buffer.alloc(h * (1 + 3 * w));
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) rows.set(colorAt(x, y), y * (1 + 3 * w) + 1 + 3 * x);
  }
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

const mix = (from: Color, to: Color, part: number): Color => [
  from[0] + (to[0] - from[0]) * part,
  from[1] + (to[1] - from[1]) * part,
  from[2] + (to[2] - from[2]) * part,
];

const SKY: Color = [94, 138, 196];
const DAWN: Color = [247, 205, 172];
const HILLS: Color = [71, 84, 112];
const SNOW: Color = [236, 241, 248];

const SHORE = 0.56;

/** Where the hills end and the sky begins. */
const ridge = (x: number): number =>
  0.4 - 0.08 * Math.sin(x * 7 + 1) - 0.03 * Math.sin(x * 19) - 0.008 * Math.sin(x * 90);

function ashore(x: number, y: number): Color {
  const below = y - ridge(x);
  if (below < 0) return mix(SKY, DAWN, Math.min(1, y * 2));
  return below < 0.035 - 0.02 * Math.sin(x * 60) ? SNOW : mix(HILLS, SNOW, below);
}

/** A frozen lake with hills behind it, in the morning. Both numbers go from 0 to 1. */
export const frozenLake = (x: number, y: number): Color =>
  y < SHORE
    ? ashore(x, y)
    : // The ice shows the hills upside down.
      mix(ashore(x, 2 * SHORE - y), SNOW, 0.4 + (y - SHORE));
