import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakePictures, fakePicture } from '../../platform/doubles/pictures';
import { createFakeTransfers } from '../../platform/doubles/transfers';
import { MAX_AVATAR_BYTES } from '../../vocabulary/limits';
import { createFileIo } from '../file/fileIo';
import { RunningSends } from '../send/runningSends';
import { type AvatarHosts, createAvatarSync } from './avatarSync';
import { clampCrop, coverCrop } from './crop';

const grant = { type: 'avatar-upload-grant', url: 'https://files.example/a', headers: { A: '1' } };

function start(hosts: Partial<AvatarHosts> = {}) {
  const clock = createFakeClock();
  const transfers = createFakeTransfers();
  const sends = new RunningSends();
  const sent: { type: string }[] = [];
  const sync = createAvatarSync({
    clock,
    sends,
    send: (frame) => sent.push(frame) > 0,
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

test('a chosen picture is brought to the server as a square, and taken into use', async () => {
  const { transfers, sent, sync, asked } = start();
  const outcome = sync.api.setAvatar();
  expect([sync.api.busy, await sync.api.setAvatar()]).toEqual([true, null]);
  await asked();
  expect(sent).toEqual([{ type: 'avatar-upload-request', size: 100, mime: 'image/webp' }]);
  sync.handle(grant);
  expect(await outcome).toBeNull();
  expect(Buffer.from(transfers.objects.get(grant.url)!).toString().trim()).toBe('256x256');
  expect([sent.at(-1), sync.api.busy]).toEqual([{ type: 'avatar-commit' }, false]);
});

test.each<[string, Partial<AvatarHosts>, string | null]>([
  ['unavailable', { isOffered: () => false }, 'unavailable'],
  ['not chosen', { pickers: { pick: async () => [] } }, null],
  ['unreadable', { pickers: { pick: async () => [new File(['x'], 'x.png')] } }, 'unreadable'],
  ['too large', { pictures: createFakePictures(() => MAX_AVATAR_BYTES + 1) }, 'too-large'],
  ['out of reach', { awaitLive: async () => false }, 'offline'],
])('%s: the server hears nothing', async (_, hosts, refusal) => {
  const { sync, sent } = start(hosts);
  expect(await sync.api.setAvatar()).toBe(refusal);
  expect([sent, sync.api.busy]).toEqual([[], false]);
});

test('a grant that comes too late does nothing, and a refused upload changes nothing', async () => {
  const { clock, transfers, sync, sent, asked } = start();
  const late = sync.api.setAvatar();
  await asked();
  await clock.advance(20_000);
  expect(await late).toBe('offline');
  sync.handle(grant);
  expect(transfers.requests).toEqual([]);

  transfers.fault = () => ({ status: 403 });
  const refused = sync.api.setAvatar();
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  sync.handle(grant);
  expect(await refused).toBe('expired');
  expect(sent.some(({ type }) => type === 'avatar-commit')).toBe(false);
});

test('what one account began never becomes the picture of the next', async () => {
  const { sends, sync, sent, asked } = start();
  const old = sync.api.setAvatar();
  await asked();
  sends.endAll();
  sync.reset();
  expect([await old, sync.api.busy]).toEqual([null, false]);
  void sync.api.setAvatar();
  expect(sync.api.busy).toBe(true);
  expect(sent.some(({ type }) => type === 'avatar-commit')).toBe(false);
});

test('a square lies in the middle, or where the person put it within the picture', () => {
  expect([coverCrop({ w: 401, h: 300 }), coverCrop({ w: 0, h: 5 })]).toEqual([
    { x: 50, y: 0, size: 300 },
    { x: 0, y: 2, size: 0 },
  ]);
  const picture = { w: 400, h: 300 };
  expect(clampCrop({ x: 350, y: -5, size: 200.7 }, picture)).toEqual({ x: 200, y: 0, size: 200 });
  expect(clampCrop({ x: Number.NaN, y: 10, size: 900 }, picture)).toEqual({ x: 0, y: 0, size: 300 });
});
