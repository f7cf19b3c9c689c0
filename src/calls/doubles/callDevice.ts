import { createGatewaySyncs } from '../../gateway/gatewaySyncs';
import { createHub } from '../../gateway/hub';
import { createGatewayChannel } from '../../gateway/line/channel';
import { ServiceOwner } from '../../media/service/serviceOwner';
import type { CameraFault } from '../../platform/capture/camera';
import { pause } from '../../platform/clock';
import { device } from '../../platform/device';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeMedia } from '../../platform/doubles/mediaStreams';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { createFakeSockets } from '../../platform/doubles/socket';
import { network } from '../../platform/network/network';
import type { Permissions } from '../../platform/permissions';
import { createDialogs } from '../../platform/screen/dialogs';
import { batch } from '../../state/signal';
import { createStore } from '../../state/store';
import type { Frame } from '../../vocabulary/chat/outbox';
import type { RequestEntry } from '../../vocabulary/people/people';
import { DEFAULT_PREFS } from '../../vocabulary/prefs';
import { createCallNotify } from '../callNotify';
import type { CallAccount } from '../controller/runningCall';
import { type CallHosts, createCalls } from '../subsystem';
import { createFakeMeshes } from './mesh';

export const person = (userId: string): RequestEntry => ({
  userId,
  username: `${userId}#1`,
  displayName: userId[0]!.toUpperCase() + userId.slice(1),
});

/** Doubles of what a call uses on a device; `held` tells what it hasn't released. */
export function createCallDevices() {
  const media = createFakeMedia();
  const { open: openMesh, meshes } = createFakeMeshes();
  const awake = new Set<string>();
  const sounds = new Set<string>();
  const notices: (string | null)[] = [];
  const camera: { fault: CameraFault } = { fault: 'busy' };
  const permissions: Permissions = {
    check: async () => true,
    request: async () => 'granted',
    standing: async () => 'granted',
    follow: () => () => {},
  };
  const hosts = {
    mediaStreams: media,
    openMesh,
    cameraFault: async () => camera.fault,
    permissions,
    device: { ...device, androidApiLevel: () => 0 },
    deviceEvents: { emit() {}, on: () => () => {} },
    network,
    keepAwake: {
      activate: (tag: string) => void awake.add(tag),
      deactivate: (tag: string) => void awake.delete(tag),
    },
    callAudio: {
      canRoute: true,
      start: () => void sounds.add('call'),
      stop: () => void sounds.delete('call'),
      forceSpeaker() {},
      startRingback: () => void sounds.add('ringback'),
      stopRingback: () => void sounds.delete('ringback'),
      startRinging: () => void sounds.add('ring'),
      stopRinging: () => void sounds.delete('ring'),
      onDevices: () => () => {},
    },
    foregroundService: {
      show: async ({ body }: { body: string }) => void notices.push(body),
      stop: async () => void notices.push(null),
    },
    serviceOwner: new ServiceOwner(),
    ringer: createCallNotify(null, { getServerUrl: async () => null }),
  } satisfies Partial<CallHosts>;
  return {
    hosts,
    media,
    meshes,
    /** The texts of the foreground service's notification; null when the service has ended. */
    notices,
    /** The fault that is reported when the camera can't be opened. */
    camera,
    /** What is still in use for a call; empty without one. */
    get held(): string[] {
      return [
        ...media.live.map(({ kind }) => kind),
        ...meshes.flatMap(({ isClosed }) => (isClosed ? [] : ['mesh'])),
        ...awake,
        ...sounds,
        ...(media.heard ? ['heard'] : []),
        ...(notices.at(-1) ? ['service'] : []),
      ];
    },
  };
}

export type CallDevices = ReturnType<typeof createCallDevices>;

/**
 * The calls of one phone, with the server, the other people and the time in the hands of the test. `real` replaces some
 * of the doubles.
 */
export function startCallDevice(real: Partial<CallHosts> = {}) {
  const clock = createFakeClock();
  const appState = createFakeAppState();
  const rooms = createFakeSockets();
  const dialogs = createDialogs();
  const devices = createCallDevices();
  const line = { isLive: true, hasDiedUnnoticed: false };
  const sent: Frame[] = [];
  const told: string[] = [];
  const missed: string[] = [];
  const features: { callbackRequests?: boolean } = {};
  const send = (frame: Frame) => {
    sent.push(frame);
    return line.isLive;
  };
  const sends = { writtenAt: () => undefined, settle() {}, fail() {}, neverArrived() {} };
  const session = createStore<CallAccount>({
    phase: 'signed-in',
    serverUrl: 'ws://server',
    self: { displayName: 'Me' },
    authEpoch: 1,
  });
  const awaitLive = async (ms: number) => {
    if (!line.isLive) await pause(clock, ms);
    return line.isLive;
  };
  const channel = createGatewayChannel();
  channel.selfId = 'me';
  channel.client = {
    get isLive() {
      return line.isLive;
    },
    sends,
    send,
    awaitLive,
  };
  const gateway = createGatewaySyncs(
    channel,
    { onEventRoom: (...room) => calls.onEventRoom(...room) },
    clock,
  );
  const calls = createCalls(gateway, {
    ...devices.hosts,
    appState,
    dialogs,
    session,
    prefs: createStore(DEFAULT_PREFS),
    openSocket: rooms.open,
    secureStore: createFakeSecureStore(),
    onMissedCall: ({ userId }) => void missed.push(userId),
    notices: { showNotice: (text) => void told.push(text), dismiss: () => void told.splice(0) },
    connection: () => ({
      features,
      authed: true,
      presenceLive: true,
      updateRequired: null,
      getIceServers: () => [],
      getSessionId: () => 'session',
      holdsChanges: () => false,
      verifyLiveness() {
        if (line.hasDiedUnnoticed) line.isLive = false;
      },
      networkReturned() {},
    }),
    ...real,
  });
  const hub = createHub({ ...gateway.syncs, ...calls.synchronisers });
  const stop = calls.start();
  const atRest = clock.pending;

  return {
    clock,
    appState,
    rooms,
    dialogs,
    devices,
    line,
    features,
    session,
    calls,
    hub,
    stop,
    /** What is still open or waited for because of a call; empty without one. */
    get held(): string[] {
      const lines = rooms.sockets.filter(({ readyState }) => ['connecting', 'open'].includes(readyState));
      return [...devices.held, ...lines.map(() => 'line'), ...Array(clock.pending - atRest).fill('timer')];
    },
    /** Returns the notices shown since it was last asked. */
    told: () => told.splice(0),
    /** Returns the callers whom the person has missed since it was last asked. */
    missed: () => missed.splice(0),
    /** Returns the frames sent to the server since it was last asked. */
    sent: () => sent.splice(0),
    get call() {
      return calls.call.get();
    },
    deliver(type: string, fields: object = {}) {
      const frame = hub.read({ type, ...fields });
      if (!frame) throw new Error(`A ${type} frame was not taken`);
      batch(() => hub.offer(frame));
    },
    /** The mesh of the room that the phone is in. */
    get mesh() {
      return devices.meshes.at(-1)!;
    },
    /** The server opens the newest room to this phone. */
    enterRoom() {
      rooms.last().accept();
      rooms.last().deliver({ type: 'peers', peers: [] });
    },
    /** Lets a peer join that room and connect with this phone. */
    meet(id: string, userId = id) {
      this.mesh.callbacks.onPeerJoined(id, { name: userId, isNew: true, userId });
      this.mesh.callbacks.onPeerConnectionState(id, 'connected');
    },
  };
}

export type CallDevice = ReturnType<typeof startCallDevice>;
