import { beforeAll, expect, test, vi } from 'vitest';
import { createFakeRooms, type RoomSocket } from '../media/doubles/rooms';
import {
  type MediaStreams,
  type MediaTrack,
  type MediaTracks,
  mediaStreams,
} from '../platform/capture/mediaStreams';
import { systemClock } from '../platform/clock';
import { connectPeer, type PeerConnection } from '../platform/network/webrtc';
import { buildCallTiles } from './callTiles';
import { startCallDevice } from './doubles/callDevice';
import { Guest } from './doubles/guest';
import { MeshConnection } from './mesh/meshConnection';

const PATIENCE = { timeout: 15_000, interval: 50 };

beforeAll(async () => {
  // The browser plays no sound until a microphone was allowed.
  await mediaStreams.openMicrophone();
});

/** A phone with a microphone, a camera and real connections. */
function startPhone(rooms: ReturnType<typeof createFakeRooms>) {
  const sockets: RoomSocket[] = [];
  const tracks: MediaTrack[] = [];
  const connections: PeerConnection[] = [];
  const keep = async (opening: Promise<MediaTracks>) => {
    const stream = await opening;
    tracks.push(...stream.getTracks());
    return stream;
  };
  const media: MediaStreams = {
    ...mediaStreams,
    openMicrophone: () => keep(mediaStreams.openMicrophone()),
    openCamera: (wanted) => keep(mediaStreams.openCamera(wanted)),
  };
  const hosts = {
    clock: systemClock,
    connectPeer(servers: Parameters<typeof connectPeer>[0]) {
      const connection = connectPeer(servers);
      connections.push(connection);
      return connection;
    },
  };
  const device = startCallDevice({
    openSocket(url) {
      const socket = rooms(url);
      sockets.push(socket);
      return socket;
    },
    mediaStreams: media,
    openMesh: (line, ice, callbacks, options) => new MeshConnection(line, ice, callbacks, options, hosts),
  });
  return { device, tracks, connections, breakLine: () => sockets.at(-1)!.break(true) };
}

type Phone = ReturnType<typeof startPhone>;

async function plays(stream: MediaStream | null) {
  const video = document.createElement('video');
  Object.assign(video, { muted: true, srcObject: stream });
  await video.play();
  expect(video.videoWidth).toBeGreaterThan(0);
}

/** How many people are really heard: sound that isn't played counts as silence. */
async function soundsHeard(connections: readonly PeerConnection[]): Promise<number> {
  const open = connections.filter(({ connectionState }) => connectionState !== 'closed');
  const reports = await Promise.all(open.map((connection) => connection.getStats()));
  return reports
    .flatMap((report) => [...report.values()])
    .filter(({ type, totalAudioEnergy }) => type === 'inbound-rtp' && Number(totalAudioEnergy) > 0).length;
}

/** Whether sound and pictures arrive from everybody else. */
async function perceives({ device, connections }: Phone, others: number) {
  await vi.waitFor(async () => {
    const streams = [...device.call.participants.values()].map(({ stream }) => stream as MediaStream | null);
    expect(streams.length).toBe(others);
    for (const stream of streams) {
      const tracks = stream?.getTracks() ?? [];
      expect(tracks.map(({ kind, muted }) => [kind, muted]).sort()).toEqual([
        ['audio', false],
        ['video', false],
      ]);
      await plays(stream);
    }
    expect(await soundsHeard(connections)).toBe(others);
  }, PATIENCE);
}

test('everybody hears and sees the others, also after a reconnect, and leaving releases everything', async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const rooms = createFakeRooms();
  const phones = [startPhone(rooms), startPhone(rooms), startPhone(rooms)];
  for (const { device } of phones) {
    device.call.joinGroupCall({ id: 'g', roomId: 'attic' });
    device.call.toggleCamera();
  }
  await Promise.all(phones.map((phone) => perceives(phone, 2)));
  const [first, ...others] = phones;
  first!.breakLine();
  await first!.device.clock.advance(1500);
  await Promise.all(phones.map((phone) => perceives(phone, 2)));
  first!.device.call.leave();
  expect(first!.tracks.map(({ readyState }) => readyState)).toEqual(['ended', 'ended']);
  expect(new Set(first!.connections.map(({ connectionState }) => connectionState))).toEqual(
    new Set(['closed']),
  );
  await Promise.all(others.map((phone) => perceives(phone, 1)));
  for (const { device } of phones) device.stop();
});

test('a shared screen is seen beside the camera, and heard beside the voice', async () => {
  const rooms = createFakeRooms();
  const { device, connections } = startPhone(rooms);
  device.call.joinGroupCall({ id: 'g', roomId: 'attic' });
  const cleo = new Guest('Cleo', 0, rooms);
  cleo.join();
  await cleo.turn('voice', true);
  await expect.poll(() => soundsHeard(connections), PATIENCE).toBe(1);
  await cleo.turn('camera', true);
  await cleo.turn('screen', true);
  await cleo.shareSound();
  await vi.waitFor(async () => {
    const tiles = buildCallTiles(device.call.participants.values());
    expect(tiles.map(({ name }) => name)).toEqual(['Cleo', 'Cleo — screen']);
    for (const { stream } of tiles) await plays(stream as MediaStream | null);
  }, PATIENCE);
  await expect.poll(() => soundsHeard(connections), PATIENCE).toBe(2);
  cleo.end();
  device.stop();
});
