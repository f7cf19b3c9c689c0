import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { systemClock } from '../../platform/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { httpTransfers } from '../../platform/network/http';
import { connectPeer } from '../../platform/network/webrtc';
import { createFakeRooms } from '../doubles/rooms';
import { createFileIo } from '../file/fileIo';
import { TransferHolds } from '../service/transferHolds';
import { createMediaStore } from '../store/mediaStore';
import type { DirectSession } from './directFrames';
import { createDirectHost, type DirectRun } from './directHost';

const MIB = 1_048_576;
const video = new Blob([new Uint8Array(3 * MIB + 5).map((_, i) => i * 7 + (i >> 12))]);

const open: DirectRun[] = [];
beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  for (const run of open.splice(0)) run.close({ keep: false });
});

function createDevice(selfId: string, openSocket = createFakeRooms()) {
  const folder = createMemoryFolder();
  const media = () => folder;
  const clock = systemClock;
  const store = createMediaStore({ media, clock });
  const io = createFileIo({ media, transfers: httpTransfers, clock });
  const holds = new TransferHolds();
  const awake = new Set<string>();
  const device = { folder, store, io, holds, awake, inFront: true };
  const host = createDirectHost({
    clock,
    connectPeer,
    openSocket,
    store,
    media,
    holds,
    keepAwake: { activate: (tag) => void awake.add(tag), deactivate: (tag) => void awake.delete(tag) },
    isAwake: () => device.inFront,
    selfId: () => selfId,
    rooms: {
      serverUrl: () => 'ws://x',
      joinToken: null,
      getIceServers: () => [],
      getSessionId: () => null,
    },
  });
  return Object.assign(device, { host });
}

const itemOf = async (by: ReturnType<typeof createDevice>, fields: Partial<DirectSession> = {}) => ({
  roomId: 'r',
  mediaId: 'a',
  kind: 'video',
  mime: 'video/mp4',
  bytes: video.size,
  sha256: await by.io.hashFile(video),
  senderId: 'ada',
  ...fields,
});

test('an item goes into the other device’s store with its name, and goes on where it was broken off', async () => {
  const rooms = createFakeRooms();
  const [ada, ben] = [createDevice('ada', rooms), createDevice('ben', rooms)];
  const item = await itemOf(ada);
  const intake = ada.store.intake();
  await intake.put(item, video, 'own');
  intake.rememberName('a', 'Lake.mp4');

  const begin = (roomId: string, hear: (fraction: number) => void) => {
    const sending = ada.host.openSend({ ...item, roomId, role: 'send' }, () => {});
    const receiving = ben.host.openReceive({ ...item, roomId, role: 'receive' }, hear);
    open.push(sending, receiving);
    return { sending, receiving };
  };
  let atBreak: unknown;
  // In the callback itself: a moment later the whole file may have arrived.
  const first = begin('one', (fraction) => {
    if (fraction < 0.7 || atBreak) return;
    atBreak = [ada.holds.get(), ben.holds.get(), [...ben.awake]];
    first.receiving.close({ keep: true });
  });
  await first.sending.ended;
  expect(atBreak).toEqual([
    { sending: true, receiving: false },
    { sending: false, receiving: true },
    ['direct'],
  ]);
  await expect.poll(() => ben.host.keptFraction('a')).toBeGreaterThan(0.6);

  const heard: number[] = [];
  const second = begin('two', (fraction) => heard.push(fraction));
  expect(await Promise.all([second.sending.ended, second.receiving.ended])).toEqual([null, null]);
  expect(heard[0]).toBeGreaterThan(0.6);
  const stored = await ben.store.localFile(item, 'received');
  expect(await ben.io.hashFile(stored!)).toBe(item.sha256);
  expect([ben.store.directNameOf('a'), ben.holds.get().receiving, ben.awake.size]).toEqual([
    'Lake.mp4',
    false,
    0,
  ]);
  await expect.poll(() => ben.folder.names('partial/')).toEqual([]);
});

test('an item that the store refuses counts as not delivered, and one that is gone can’t be sent', async () => {
  const rooms = createFakeRooms();
  const [ada, ben] = [createDevice('ada', rooms), createDevice('ben', rooms)];
  // The item claims to be a picture, but its contents are none.
  const item = await itemOf(ada, { kind: 'image', mime: 'image/webp' });
  await ada.store.intake().put({ ...item, kind: 'video' }, video, 'own');
  const send = (fields: object) => ada.host.openSend({ ...item, role: 'send', ...fields }, () => {});
  const receive = () => ben.host.openReceive({ ...item, role: 'receive' }, () => {});
  open.push(send({ kind: 'video' }));
  expect(await receive().ended).toBe('hash-mismatch');
  await expect.poll(() => ben.folder.names()).toEqual([]);

  const gone = send({ roomId: 's' });
  ben.host.openReceive({ ...item, roomId: 's', role: 'receive' }, () => {});
  expect(await gone.ended).toBe('connection');
  ada.inFront = false;
  expect(await send({}).ended).toBe('background');
});
