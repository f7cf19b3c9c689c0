// Reads from a picture's first bytes how many pixels it has: a file of 30 KB can take a gigabyte of memory when it is
// shown.

/** Still pictures that the app sends have fewer; animated ones are sent unchanged. */
export const MAX_PIXELS = 16_000_000;
/** Enough to find the size behind what cameras and editors write first. */
const HEAD_BYTES = 1024 * 1024;

const ascii = (view: DataView, at: number, length: number) =>
  String.fromCharCode(...Array.from({ length }, (_, i) => view.getUint8(at + i)));

const u24 = (view: DataView, at: number) => view.getUint16(at, true) | (view.getUint8(at + 2) << 16);

/** The size stands in the frame's header, behind all metadata. */
function jpegPixels(view: DataView): number {
  let at = 2;
  for (;;) {
    const marker = view.getUint16(at);
    // 0xff01 and 0xffd0 to 0xffd7 stand alone: browsers go on right behind them, and would find another size there.
    if (marker < 0xff02 || (marker & 0xfff8) === 0xffd0) throw new RangeError('That is no segment');
    const isFrame = marker >= 0xffc0 && marker <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(marker);
    if (isFrame) return view.getUint16(at + 5) * view.getUint16(at + 7);
    at += marker === 0xffff ? 1 : 2 + view.getUint16(at + 2);
  }
}

/** The first frame may be larger than the size in the file's header. */
function gifPixels(view: DataView): number {
  const flags = view.getUint8(10);
  let at = 13 + (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
  // Extensions are chains of parts, each behind its length, with an empty one at the end.
  while (view.getUint8(at) === 0x21) {
    at += 2;
    while (view.getUint8(at) > 0) at += 1 + view.getUint8(at);
    at++;
  }
  if (view.getUint8(at) !== 0x2c) throw new RangeError('That is no frame');
  const right = view.getUint16(at + 1, true) + view.getUint16(at + 5, true);
  const bottom = view.getUint16(at + 3, true) + view.getUint16(at + 7, true);
  return Math.max(view.getUint16(6, true), right) * Math.max(view.getUint16(8, true), bottom);
}

function webpPixels(view: DataView): number {
  const kind = ascii(view, 12, 4);
  if (kind === 'VP8X') return (u24(view, 24) + 1) * (u24(view, 27) + 1);
  if (kind === 'VP8 ') return (view.getUint16(26, true) & 0x3fff) * (view.getUint16(28, true) & 0x3fff);
  const bits = view.getUint32(21, true);
  return ((bits & 0x3fff) + 1) * (((bits >> 14) & 0x3fff) + 1);
}

/** Null for a damaged picture, or one of a type that isn't sent. */
export async function pixelsOf(picture: Blob): Promise<number | null> {
  const view = new DataView(await picture.slice(0, HEAD_BYTES).arrayBuffer());
  try {
    if (view.getUint16(0) === 0xffd8) return jpegPixels(view);
    // Chrome 138 also takes a PNG that doesn't begin with its size.
    const isPng = view.getUint32(0) === 0x89504e47 && ascii(view, 12, 4) === 'IHDR';
    if (isPng) return view.getUint32(16) * view.getUint32(20);
    if (ascii(view, 0, 4) === 'GIF8') return gifPixels(view);
    return ascii(view, 0, 4) === 'RIFF' && ascii(view, 8, 4) === 'WEBP' ? webpPixels(view) : null;
  } catch {
    // The data end before the size, or are damaged.
    return null;
  }
}
