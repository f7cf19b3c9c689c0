import { expect, test, vi } from 'vitest';
import { sha256 } from '../../platform/crypto/crypto';
import { createFakePictures, drawing, fakePicture, fakeVideos } from '../../platform/doubles/pictures';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../vocabulary/limits';
import { TransferHolds } from '../service/transferHolds';
import type { PreparedPicks } from '../types';
import { compressPicture } from './compressPicture';
import { canShrinkToFit, shrinkBitrate, shrunkSize } from './compressVideo';
import { createPicking, type PickingHosts } from './picking';
import { placeholdersFor } from './picks';

const MIB = 1_048_576;
const size = { w: 4000, h: 3000 };
const hugeVideo = () => fakePicture({ w: 1920, h: 1080 }, 'video/mp4', MOBILE_FILE_SEND_MAX_BYTES + 1);

function picking(files: readonly File[], hosts: Partial<PickingHosts> = {}) {
  return createPicking({
    pickers: { pick: async () => files },
    pictures: createFakePictures(),
    videos: fakeVideos,
    shrinkVideo: null,
    holds: new TransferHolds(),
    io: {
      hashFile: async (file) => Buffer.from(sha256(new Uint8Array(await file.arrayBuffer()))).toString('hex'),
    },
    takes: () => ({ videos: true, files: true }),
    ...hosts,
  });
}

test.each([
  ['good at once', [1, 0.5], 1],
  ['smaller each time', [4, 3, 2, 1.5, 1.2], 1.2],
  ['no smaller than before', [1.5, 1.2, 1.25, 0.1], 1.2],
])('a picture is encoded until it is %s', async (_, sizes, kept) => {
  const left = sizes.map((mib) => Math.round(mib * MIB));
  const encoded = await compressPicture(
    drawing(size, () => left.shift()!),
    [0.8, 0.7, 0.6, 0.5, 0.4],
    MIB,
  );
  expect(encoded.size).toBe(Math.round(kept * MIB));
});

test('picked pictures are prepared for sending, and each one left out is counted', async () => {
  const animated = fakePicture({ w: 40, h: 30 }, 'image/gif');
  const nameless = new File([fakePicture(size, 'image/jpeg')], 'IMG.JPG');
  const onPlaceholders = vi.fn();
  const { prepared, dropped, over } = await picking([
    nameless,
    animated,
    fakePicture(size, 'image/gif', 9 * MIB),
    fakePicture(size, 'image/heic'),
    new File(['damaged'], 'x.png', { type: 'image/png' }),
    new File([], 'empty.png', { type: 'image/png' }),
    fakePicture(size, 'image/png'),
  ]).pickMedia(6, onPlaceholders);
  expect(prepared).toMatchObject([
    {
      name: 'IMG.webp',
      mime: 'image/webp',
      w: 1600,
      h: 1200,
      sha256: expect.stringMatching(/^[0-9a-f]{64}$/),
    },
    { name: 'some.gif', mime: 'image/gif', w: 40, h: 30, bytes: animated.size },
  ]);
  expect(prepared[0]).not.toHaveProperty('kind');
  expect(prepared.every((item) => !item.kind && item.blurhash.length > 10)).toBe(true);
  expect([dropped, over]).toEqual([4, 1]);
  expect(onPlaceholders.mock.calls[0]![0]).toHaveLength(6);
});

test('a long screenshot stays wide enough to read its text, and whole', async () => {
  const picks = [9000, 30_000].map((h) => fakePicture({ w: 1080, h }, 'image/png'));
  const { prepared } = await picking(picks).pickMedia(2);
  expect(prepared).toMatchObject([
    { w: 720, h: 6000 },
    { w: 590, h: 16_383 },
  ]);
});

test('a picture that stays too large is left out, and one without a preview is sent', async () => {
  const jpeg = fakePicture(size, 'image/jpeg');
  const large = picking([jpeg], { pictures: createFakePictures(() => 9 * MIB) });
  expect(await large.pickMedia(1)).toMatchObject({ prepared: [], dropped: 1 });

  const pictures = createFakePictures();
  const draw = vi.fn(pictures.draw).mockImplementationOnce(pictures.draw).mockRejectedValueOnce(new Error());
  const { prepared } = await picking([jpeg], { pictures: { ...pictures, draw } }).pickMedia(1);
  expect(prepared).toMatchObject([{ blurhash: '' }]);
});

test('a video is sent as a video if the server takes those, else as a file, else not at all', async () => {
  const clip = new File([fakePicture({ w: 640, h: 360 }, 'video/webm')], '', { type: 'video/webm' });
  const picked = async (videos: boolean, files: boolean) =>
    picking([], { takes: () => ({ videos, files }) }).prepare([{ file: clip, name: clip.name }]);
  expect((await picked(true, false)).prepared).toMatchObject([
    { kind: 'file', name: 'video.webm', video: { w: 640, h: 360, durationMs: 60_000 } },
  ]);
  expect((await picked(false, true)).prepared[0]).not.toHaveProperty('video');
  expect(await picked(false, false)).toMatchObject({ prepared: [], dropped: 1 });
});

test('a video picked as media loses the place where it was taken, one picked as a file keeps it', async () => {
  const place = '\0\0\0\x1auuid+48.8584+002.2945/';
  const film = new File([place], 'film.mp4', { type: 'video/mp4' });
  const { pickMedia, pickFiles } = picking([film]);
  const sent = async ({ prepared: [one] }: PreparedPicks) => one!.file.text();
  expect(await sent(await pickMedia(1))).toBe(`\0\0\0\x1afree${'\0'.repeat(18)}`);
  expect(await sent(await pickFiles(1))).toBe(place);
});

test('a video that is too large is made smaller, or named as too large', async () => {
  const holds = new TransferHolds();
  const shrinkVideo = vi.fn(async () => {
    expect(holds.get().sending).toBe(true);
    return fakePicture({ w: 1280, h: 720 }, 'video/mp4');
  });
  const { prepared } = await picking([hugeVideo()], { shrinkVideo, holds }).pickMedia(1);
  expect(holds.get().sending).toBe(false);
  expect(shrinkVideo).toHaveBeenCalledWith(
    expect.objectContaining({ size: { w: 1280, h: 720 }, bitsPerSecond: 2_500_000 }),
  );
  expect(prepared).toMatchObject([{ name: 'some.mp4', bytes: 100, video: { w: 1280, h: 720 } }]);

  shrinkVideo.mockRejectedValueOnce(new Error('no encoder'));
  for (const given of [shrinkVideo, null]) {
    const { tooBig } = await picking([hugeVideo()], { shrinkVideo: given }).pickMedia(1);
    expect(tooBig).toEqual([{ name: 'some.mp4' }]);
  }
});

test('of media that are too large, only videos are shown as being made smaller', () => {
  const huge = (type: string) => ({
    name: 'huge',
    file: { type, size: MOBILE_FILE_SEND_MAX_BYTES + 1 } as Blob,
  });
  const picks = [huge('video/mp4'), huge('image/png')];
  const placeholders = placeholdersFor(picks, { media: true, willShrink: () => true });
  expect(placeholders.map(({ shrinking, tooBig }) => [shrinking, tooBig])).toEqual([
    [true, false],
    [undefined, false],
  ]);
});

test('a document is sent as it is, up to the limit', async () => {
  const file = (bytes: number) => new File([new Uint8Array(bytes)], 'a/b.pdf', { type: 'application/pdf' });
  const onPlaceholders = vi.fn();
  const picks = [file(10), hugeVideo(), file(10)];
  const { prepared, tooBig, over } = await picking(picks).pickFiles(2, onPlaceholders);
  expect(prepared).toMatchObject([{ kind: 'file', name: 'a_b.pdf', mime: 'application/pdf', bytes: 10 }]);
  expect([tooBig, over]).toEqual([[{ name: 'some.mp4' }], 1]);
  expect(onPlaceholders.mock.calls[0]![0]).toMatchObject([{ kind: 'file' }, { kind: 'video', tooBig: true }]);
});

test('all picks are read at once, as the phone may refuse to read them a moment later', async () => {
  const reads = vi.spyOn(globalThis, 'fetch');
  const hashFile = vi.fn(async () => {
    expect(reads).toHaveBeenCalledTimes(2);
    return '';
  });
  await picking([new File(['a'], 'a.pdf'), new File(['b'], 'b.pdf')], { io: { hashFile } }).pickFiles(2);
  expect(hashFile).toHaveBeenCalledTimes(2);
  reads.mockRestore();
});

test('how far a video is made smaller follows from its length and size', () => {
  expect([626_000, 627_000, null].map(canShrinkToFit)).toEqual([true, false, true]);
  expect([60_000, 1_200_000, null].map(shrinkBitrate)).toEqual([2_500_000, 600_000, 1_500_000]);
  expect(shrinkBitrate(300_000)).toBeCloseTo(1_390_000, -4);
  expect(
    [
      { w: 1920, h: 1080 },
      { w: 1080, h: 1920 },
      { w: 640, h: 360 },
    ].map(shrunkSize),
  ).toEqual([
    { w: 1280, h: 720 },
    { w: 720, h: 1280 },
    { w: 640, h: 360 },
  ]);
});
