import { afterEach, beforeAll, expect, test } from 'vitest';
import type { Frame } from '../../gateway/contracts';
import { createFakeRooms } from '../../media/doubles/rooms';
import { mediaStreams } from '../../platform/capture/mediaStreams';
import { showSign } from '../../platform/doubles/signs';
import { expectAllWell } from '../doubles/expectAllWell';
import { Guest } from '../doubles/guest';
import { MeshConnection } from './meshConnection';
import type { MeshCallbacks, RoomLine } from './types';

beforeAll(async () => {
  // The browser plays no sound until a microphone was allowed.
  await mediaStreams.openMicrophone();
});

const open: { end(): void }[] = [];
afterEach(() => {
  for (const one of open.splice(0)) one.end();
});

function invite<N extends string>(protocols: Record<N, number>): Record<N, Guest> {
  const rooms = createFakeRooms();
  const entries = Object.entries<number>(protocols).map(
    ([name, protocol], at) => [name, new Guest(name, at * 3, rooms, protocol)] as const,
  );
  open.push(...entries.map(([, guest]) => guest));
  return Object.fromEntries(entries) as Record<N, Guest>;
}

test('everybody sees and hears everybody, whatever they send and whenever they come', async () => {
  const { ada, ben, cleo } = invite({ ada: 5, ben: 5, cleo: 5 });
  await ada.turn('camera', true);
  await ben.turn('voice', true);
  ada.join();
  ben.join();
  await expectAllWell([ada, ben]);
  await cleo.turn('screen', true);
  cleo.join();
  await Promise.all([ada.turn('voice', true), ben.turn('camera', true), ada.turn('screen', true)]);
  await expectAllWell([ada, ben, cleo]);
  const voices = [ada, ben].flatMap(({ remains }) =>
    remains.flatMap((one) => one.getTransceivers().filter(({ sender }) => sender.track?.kind === 'audio')),
  );
  const limits = voices.map(({ sender }) => sender.getParameters().encodings[0]?.maxBitrate);
  expect(limits).toEqual([40_000, 40_000, 40_000, 40_000]);
});

test('two peers that restart ICE at the same moment go on seeing each other', async () => {
  const { ada, ben } = invite({ ada: 5, ben: 5 });
  for (const guest of [ada, ben]) {
    await guest.turn('camera', true);
    guest.join();
  }
  await expectAllWell([ada, ben]);
  for (const guest of [ada, ben]) guest.restartIce();
  await expectAllWell([ada, ben]);
  await expectAllWell([ada, ben]);
});

test('an older client sees a shared screen in the place of the camera', async () => {
  const { ada, old } = invite({ ada: 5, old: 3 });
  await ada.turn('camera', true);
  ada.join();
  old.join();
  await expectAllWell([ada, old]);
  await ada.turn('screen', true);
  await expect.poll(() => old.look()).toMatchObject({ ada: { camera: ada.shown.screen, screen: null } });
  await ada.turn('screen', false);
  await expectAllWell([ada, old]);
});

/** A mesh in a room that the test plays, with records of its callbacks and of the frames that it sends. */
function enterRoom() {
  const told: string[] = [];
  const sent: Frame[] = [];
  const line: RoomLine = { onMessage() {}, send: (frame) => sent.push(frame) };
  const note =
    (name: string) =>
    (...news: unknown[]) =>
      void told.push([name, ...news.map((one) => (typeof one === 'string' ? one : '·'))].join(' '));
  const names = ['PeerJoined', 'PeerLeft', 'PeerReconnecting', 'PeerConnectionState'] as const;
  const callbacks = {
    ...Object.fromEntries(names.map((name) => [`on${name}`, note(name)])),
    onReleaseStream() {},
  } as unknown as MeshCallbacks;
  const mesh = new MeshConnection(line, () => [], callbacks);
  open.push({ end: () => mesh.close() });
  const hear = (type: string, fields: object) => {
    line.onMessage({ type, ...fields });
    return told.splice(0);
  };
  return { mesh, hear, sent };
}
const card = (id: string) => ({ id, name: id.toUpperCase(), protocol: 5 });

test('rejoining a room connects to everybody again, and tells who is gone for good', () => {
  const { mesh, hear, sent } = enterRoom();
  const state = { videoOn: false, micOn: true, cameraOn: false, sharing: null };
  mesh.sendState(state);
  sent.length = 0;
  hear('peers', { self: 'me1', peers: [card('ada'), card('ben'), card('cleo')] });
  expect(hear('peers', { self: 'me2', peers: [card('ada'), card('me1')] })).toEqual([
    'PeerReconnecting ben absent BEN',
    'PeerReconnecting cleo absent CLEO',
    'PeerJoined ada ·',
    'PeerConnectionState ada new',
  ]);
  expect(sent).toEqual([
    { type: 'state', ...state },
    { type: 'state', ...state },
  ]);
  expect(hear('peer-reconnecting', { id: 'me1' })).toEqual([]);
  expect(hear('peer-reconnecting', { id: 'ada' })).toEqual(['PeerReconnecting ada restart ADA']);
  expect(hear('peer-left', { id: 'ada' })).toEqual(['PeerLeft ada ADA']);
  expect(hear('peer-left', { id: 'ada' })).toEqual([]);
  expect(hear('peer-joined', { peer: card('ben') })).toEqual(['PeerJoined ben ·']);
  expect(hear('peer-left', { id: 'ben' })).toEqual(['PeerLeft ben BEN']);
  mesh.close();
  expect(hear('peer-joined', { peer: card('dan') })).toEqual([]);
});

test('turning a camera on resolves even when the others leave in the middle of it', async () => {
  for (let round = 0; round < 20; round++) {
    const { mesh, hear } = enterRoom();
    hear('peers', { self: 'me', peers: [card('ada'), card('zoe')] });
    const camera = showSign(1);
    await new Promise<void>((over) => setTimeout(over, round % 5));
    const sending = mesh.setOutboundVideo(camera);
    hear('peer-left', { id: 'ada' });
    mesh.close();
    await sending;
    camera.stop();
  }
});

test('the control channel drops what it cannot send at once, and reports its end', async () => {
  const { ada, ben } = invite({ ada: 5, ben: 5 });
  ada.join();
  ben.join();
  await expect.poll(() => ada.press('ben', { key: 65 })).toBe(true);
  await expect.poll(() => ben.presses).toEqual([{ key: 65 }]);
  ben.leave();
  await expect.poll(() => ada.press('ben', { key: 66 })).toBe(false);
});
