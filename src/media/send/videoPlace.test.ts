import { expect, test } from 'vitest';
import { withoutPlace } from './videoPlace';

const PLACE = '+48.8584+002.2945/';

const ascii = (text: string) => Buffer.from(text, 'latin1');
const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer).swap32();
const box = (type: string, ...content: Buffer[]) => {
  const body = Buffer.concat(content);
  return Buffer.concat([numbers(body.length + 8), ascii(type), body]);
};
/** A box that gives its length in eight bytes, as large ones do. */
const longBox = (type: string, content: Buffer) =>
  Buffer.concat([numbers(1), ascii(type), numbers(0, content.length + 16), content]);

const track = (handler: string, table: Buffer[], ...notes: Buffer[]) =>
  box(
    'trak',
    box('tkhd', numbers(7)),
    box('mdia', box('hdlr', numbers(0, 0), ascii(handler)), box('minf', box('stbl', ...table))),
    ...notes,
  );

const asText = async (video: Blob) => Buffer.from(await video.arrayBuffer()).toString('latin1');

/** A video as phones make them; unless it `tells`, with blanks for where it was taken. */
function video(tells: boolean): Buffer {
  const place = tells ? PLACE : '\0'.repeat(PLACE.length);
  const note = (type: string, ...content: Buffer[]) =>
    tells ? box(type, ...content) : box('free', Buffer.alloc(Buffer.concat(content).length));
  const start = box('ftyp', ascii('isom'));
  const samples = ['picture-1', place, place, 'picture-2', place, 'picture-3'];
  const at = (nth: number) => start.length + 16 + samples.slice(0, nth).join('').length;
  const pictures = [
    box('stsz', numbers(0, 9, 3)),
    box('stsc', numbers(0, 1, 1, 1, 1)),
    box('co64', numbers(0, 3, 0, at(0), 0, at(3), 0, at(5))),
  ];
  const way = [
    box('stsz', numbers(0, 0, 3, PLACE.length, PLACE.length, PLACE.length)),
    box('stsc', numbers(0, 2, 1, 2, 1, 2, 1, 1)),
    box('stco', numbers(0, 2, at(1), at(4))),
  ];
  return Buffer.concat([
    start,
    longBox('mdat', ascii(samples.join(''))),
    box(
      'moov',
      box('mvhd', numbers(1, 2, 3)),
      track('vide', pictures, note('udta', box('loci', ascii(PLACE)))),
      track('meta', way),
      note('meta', box('keys', ascii('location')), box('ilst', ascii(PLACE))),
      note('udta', box('\u00a9xyz', ascii(PLACE)), numbers(0)),
    ),
    note('uuid', ascii(PLACE)),
  ]);
}

test('a video is sent without its place, and is otherwise the same', async () => {
  const sent = await withoutPlace(new Blob([Uint8Array.from(video(true))], { type: 'video/mp4' }));
  expect(await asText(sent)).toBe(video(false).toString('latin1'));
  expect(sent.type).toBe('video/mp4');
});

test.each([
  ['no MP4', ascii('\x1a\x45\xdf\xa3 some other video')],
  ['nothing to hide', Buffer.concat([box('ftyp'), box('moov', track('vide', [])), box('mdat')])],
  ['cut off', box('moov', track('meta', [box('stsz'), box('stco', numbers(0, 1, 9_999))])).subarray(0, -2)],
])('%s: the file stays as it is', async (_, bytes) => {
  expect(await asText(await withoutPlace(new Blob([Uint8Array.from(bytes)])))).toBe(bytes.toString('latin1'));
});
