import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakePictures, drawing, fakePicture } from '../../platform/doubles/pictures';
import { createFakeTransfers } from '../../platform/doubles/transfers';
import type { Pictures, Size } from '../../platform/mediaFiles/pictures';
import { MAX_AVATAR_BYTES } from '../../vocabulary/limits';
import { createFileIo } from '../file/fileIo';
import { RunningSends } from '../send/runningSends';
import { type AvatarHosts, createAvatarSync } from './avatarSync';
import { coverCrop, shiftCrop } from './crop';

const inTheMiddle = async (_: Blob, size: Size) => coverCrop(size);

const grant = { type: 'avatar-upload-grant', url: 'https://files.example/a', headers: { A: '1' } };

function start(hosts: Partial<AvatarHosts> = {}) {
  const clock = createFakeClock();
  const transfers = createFakeTransfers();
  const sends = new RunningSends();
  const sent: { type: string }[] = [];
  const sync = createAvatarSync({
    clock,
    sends,
    sender: () => (frame) => sent.push(frame) > 0,
    awaitLive: async () => true,
    pickers: { pick: async () => [fakePicture({ w: 400, h: 300 }, 'image/jpeg')] },
    pictures: createFakePictures(),
    io: createFileIo({ media: createMemoryFolder, transfers, clock }),
    isOffered: () => true,
    ...hosts,
  });
  const asked = () => vi.waitFor(() => expect(sent).toMatchObject([{ type: 'avatar-upload-request' }]));
  return { clock, transfers, sends, sent, sync, asked };
}

test('the chosen part of a picture is uploaded and taken into use', async () => {
  const pictures = createFakePictures();
  const draw = vi.spyOn(pictures, 'draw');
  const { transfers, sent, sync, asked } = start({ pictures });
  const outcome = sync.api.setAvatar(async () => ({ x: 20, y: 10, size: 280 }));
  expect([sync.api.busy, await sync.api.setAvatar(inTheMiddle)]).toEqual([true, null]);
  await asked();
  expect(sent).toEqual([{ type: 'avatar-upload-request', size: 100, mime: 'image/webp' }]);
  sync.handle(grant);
  expect(await outcome).toBeNull();
  expect(Buffer.from(transfers.objects.get(grant.url)!).toString().trim()).toBe('256x256');
  expect(draw.mock.lastCall?.[2]).toEqual({ x: 20, y: 10, w: 280, h: 280 });
  expect([sent.at(-1), sync.api.busy]).toEqual([{ type: 'avatar-commit' }, false]);
});

const jpegPictures: Pictures = {
  ...createFakePictures(),
  draw: async (_, size) => ({ ...drawing(size), encode: async () => fakePicture(size, 'image/jpeg') }),
};

test.each<[string, Partial<AvatarHosts>, string | null]>([
  ['unavailable', { isOffered: () => false }, 'unavailable'],
  ['not chosen', { pickers: { pick: async () => [] } }, null],
  ['unreadable', { pickers: { pick: async () => [new File(['x'], 'x.png')] } }, 'unreadable'],
  ['in a browser that writes no WebP', { pictures: jpegPictures }, 'unsupported'],
  ['too large', { pictures: createFakePictures(() => MAX_AVATAR_BYTES + 1) }, 'too-large'],
  ['out of reach', { awaitLive: async () => false }, 'offline'],
])('%s: no request is sent', async (_, hosts, refusal) => {
  const { sync, sent } = start(hosts);
  expect(await sync.api.setAvatar(inTheMiddle)).toBe(refusal);
  expect([sent, sync.api.busy]).toEqual([[], false]);
});

test('a grant that comes too late does nothing, and a refused upload changes nothing', async () => {
  const { clock, transfers, sync, sent, asked } = start();
  const late = sync.api.setAvatar(inTheMiddle);
  await asked();
  await clock.advance(20_000);
  expect(await late).toBe('offline');
  sync.handle(grant);
  expect(transfers.requests).toEqual([]);

  transfers.fault = () => ({ status: 403 });
  const refused = sync.api.setAvatar(inTheMiddle);
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  sync.handle(grant);
  expect(await refused).toBe('expired');
  expect(sent.some(({ type }) => type === 'avatar-commit')).toBe(false);
});

test('what one account began never becomes the picture of the next', async () => {
  const { sends, sync, sent, asked } = start();
  const old = sync.api.setAvatar(inTheMiddle);
  await asked();
  sends.endAll();
  sync.reset();
  expect([await old, sync.api.busy]).toEqual([null, false]);
  void sync.api.setAvatar(inTheMiddle);
  expect(sync.api.busy).toBe(true);
  expect(sent.some(({ type }) => type === 'avatar-commit')).toBe(false);
});

test('cancelling the choice of the square keeps the old picture', async () => {
  const { sync, sent } = start();
  expect(await sync.api.setAvatar(async () => null)).toBeNull();
  expect([sent, sync.api.busy]).toEqual([[], false]);
});

test('the square stays within the picture, and no smaller than what is sent', () => {
  const picture = { w: 1000, h: 600 };
  const middle = coverCrop(picture);
  expect(middle).toEqual({ x: 200, y: 0, size: 600 });
  expect(shiftCrop(middle, { x: 900, y: 50, zoom: 1 }, picture)).toEqual({ x: 0, y: 0, size: 600 });
  const closer = shiftCrop(middle, { x: 0, y: 0, zoom: 2 }, picture);
  expect(closer).toEqual({ x: 350, y: 150, size: 300 });
  expect(shiftCrop(closer, { x: -1000, y: 0, zoom: 5 }, picture)).toEqual({ x: 744, y: 172, size: 256 });
  expect(shiftCrop(closer, { x: 0, y: 0, zoom: 0.1 }, picture)).toEqual(middle);
  const tiny = { w: 40, h: 30 };
  expect(shiftCrop(coverCrop(tiny), { x: 0, y: 0, zoom: 3 }, tiny)).toEqual({ x: 5, y: 0, size: 30 });
});
