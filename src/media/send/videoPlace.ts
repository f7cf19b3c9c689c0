// Removes the place where a video was taken. Phones write it into the file, some cameras the whole way, each with much
// else about the device. An MP4 is a tree of boxes that refer to one another by byte offset, so such notes are blanked
// in place: no other byte moves, and the video plays as before.

interface Box {
  readonly type: string;
  readonly from: number;
  /** Start and end of the content, which follows the box's header. */
  readonly start: number;
  readonly end: number;
}

interface Blank {
  readonly at: number;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

const read = async (video: Blob, from: number, to: number) =>
  new DataView(await video.slice(from, to).arrayBuffer());

const letters = (view: DataView, at: number): string =>
  String.fromCharCode(...[0, 1, 2, 3].map((i) => view.getUint8(at + i)));

async function boxesIn(video: Blob, { start, end }: Pick<Box, 'start' | 'end'>): Promise<readonly Box[]> {
  const boxes: Box[] = [];
  for (let at = start; at + 8 <= end; ) {
    const head = await read(video, at, at + 16);
    const short = head.getUint32(0);
    const isLong = short === 1 && head.byteLength === 16;
    // A length of zero: the box reaches to the end.
    const length = isLong ? Number(head.getBigUint64(8)) : short || end - at;
    const header = isLong ? 16 : 8;
    // Damaged from here on, or no MP4 at all.
    if (length < header) break;
    const limit = Math.min(end, at + length);
    boxes.push({ type: letters(head, 4), from: at, start: Math.min(limit, at + header), end: limit });
    at += length;
  }
  return boxes;
}

async function boxAt(video: Blob, within: readonly Box[], ...path: string[]): Promise<Box | undefined> {
  const [type, ...rest] = path;
  const box = within.find((one) => one.type === type);
  return box && rest.length > 0 ? boxAt(video, await boxesIn(video, box), ...rest) : box;
}

/** Boxes with notes about the video or a track, in the forms that phones use. */
const NOTES = ['udta', 'meta', 'uuid'];
/** Players skip a box of this type. */
const FREE = new TextEncoder().encode('free');

const blankNotes = (boxes: readonly Box[]): Blank[] =>
  boxes
    .filter(({ type }) => NOTES.includes(type))
    .flatMap(({ from, start, end }) => [
      { at: from + 4, bytes: FREE },
      { at: start, bytes: new Uint8Array(end - start) },
    ]);

/** The numbers in a track's table, from byte `skip` on, each of so many `bytes`. */
async function numbersIn(video: Blob, table: Box | undefined, skip: number, bytes: 4 | 8 = 4) {
  if (!table) return [];
  const view = await read(video, table.start + skip, table.end);
  return Array.from({ length: Math.floor(view.byteLength / bytes) }, (_, i) =>
    bytes === 8 ? Number(view.getBigUint64(i * 8)) : view.getUint32(i * 4),
  );
}

/**
 * Blanks a track that is neither picture nor sound: it tells where the camera was at each moment, and how it was held.
 */
async function blankTrack(video: Blob, track: readonly Box[]): Promise<Blank[]> {
  const handler = await boxAt(video, track, 'mdia', 'hdlr');
  if (!handler || handler.end - handler.start < 12) return [];
  if (['vide', 'soun'].includes(letters(await read(video, handler.start, handler.end), 8))) return [];

  const tables = await boxAt(video, track, 'mdia', 'minf', 'stbl');
  const table = tables ? await boxesIn(video, tables) : [];
  const find = (type: string) => table.find((one) => one.type === type);
  // `stsz`: one size for all samples, or zero, their count and the size of each.
  const [size = 0, , ...sizes] = await numbersIn(video, find('stsz'), 4);
  // `stsc`, three numbers for each run of chunks: its first chunk, samples in a chunk, and their kind.
  const runs = await numbersIn(video, find('stsc'), 8);
  const long = find('co64');
  const chunks = await numbersIn(video, long ?? find('stco'), 8, long ? 8 : 4);
  let [run, sample] = [0, 0];
  return chunks.map((at, i) => {
    if (runs[run + 3] === i + 1) run += 3;
    const count = runs[run + 1] ?? 0;
    const length = size
      ? size * count
      : sizes.slice(sample, sample + count).reduce((sum, one) => sum + one, 0);
    sample += count;
    return { at, bytes: new Uint8Array(Math.max(0, Math.min(length, video.size - at))) };
  });
}

/** The same video, of the same size, without the notes on where and with what it was taken. */
export async function withoutPlace(video: Blob): Promise<Blob> {
  const boxes = await boxesIn(video, { start: 0, end: video.size });
  const blanks = blankNotes(boxes);
  const description = boxes.find(({ type }) => type === 'moov');
  const parts = description ? await boxesIn(video, description) : [];
  blanks.push(...blankNotes(parts));
  for (const part of parts.filter(({ type }) => type === 'trak')) {
    const track = await boxesIn(video, part);
    // In a track, a `uuid` box may tell that the video is a 360° one.
    blanks.push(
      ...blankNotes(track.filter(({ type }) => type !== 'uuid')),
      ...(await blankTrack(video, track)),
    );
  }
  if (blanks.length === 0) return video;

  const pieces: BlobPart[] = [];
  let done = 0;
  for (const { at, bytes } of blanks.sort((a, b) => a.at - b.at)) {
    if (at + bytes.length <= done) continue;
    pieces.push(video.slice(done, Math.max(done, at)), bytes.subarray(Math.max(0, done - at)));
    done = at + bytes.length;
  }
  return new Blob([...pieces, video.slice(done)], { type: video.type });
}
