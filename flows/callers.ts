// Phones that can call, and checks of what really goes from one to another.
import type { Page } from 'playwright-core';
import { test as anyTime, expect, type Flow } from './harness';
import { accountOf, button, open } from './steps';

/** These flows set the clocks, so that `passTime` works. */
export const test = anyTime.override('startsAt', Date.parse('2026-12-01T10:00:00Z'));

/** What the app has opened for calls since the page was loaded. */
interface Taken {
  readonly connections: RTCPeerConnection[];
  readonly tracks: MediaStreamTrack[];
  readonly locks: WakeLockSentinel[];
  /** Makes all open sockets silent without closing them, as when a connection dies unnoticed. */
  cutLines(): void;
}

/** Runs in the page before the app, and records what the app opens as `window.taken`. */
function keepTaken() {
  const lines = new Set<WebSocket>();
  const taken: Taken = {
    connections: [],
    tracks: [],
    locks: [],
    cutLines() {
      for (const line of lines) Object.assign(line, { send() {}, close() {}, onmessage: null });
      lines.clear();
    },
  };
  const OriginalSocket = window.WebSocket;
  window.WebSocket = class extends OriginalSocket {
    constructor(url: string | URL) {
      super(url);
      lines.add(this);
    }
  };
  const Original = window.RTCPeerConnection;
  window.RTCPeerConnection = class extends Original {
    constructor(configuration?: RTCConfiguration) {
      super(configuration);
      taken.connections.push(this);
    }
  };
  const { mediaDevices, wakeLock } = navigator;
  const openMedia = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (wanted) => {
    const stream = await openMedia(wanted);
    taken.tracks.push(...stream.getTracks());
    return stream;
  };
  const stayAwake = wakeLock.request.bind(wakeLock);
  wakeLock.request = async (type) => {
    const lock = await stayAwake(type);
    taken.locks.push(lock);
    return lock;
  };
  Object.assign(window, { taken });
}

/** Signs somebody in on a phone that may use the microphone and the camera. */
export const caller = (flow: Flow, name: string, expected: readonly RegExp[] = []): Promise<Page> =>
  flow.signedIn(name, {
    permissions: ['microphone', 'camera', 'screen-wake-lock'],
    beforeApp: keepTaken,
    expected,
  });

/** Runs in the page before the app, and gives the browser's devices the names that they have on an Android phone. */
function nameAsOnAndroid() {
  const userAgentData = {
    platform: 'Android',
    mobile: true,
    brands: [],
    getHighEntropyValues: async () => ({}),
  };
  Object.defineProperty(navigator, 'userAgentData', { value: userAgentData });
  const names: Record<string, string> = {
    'Fake Audio Input 1': 'Speakerphone',
    'Fake Audio Input 2': 'Headset earpiece',
    fake_device_0: 'camera2 2, facing back',
    fake_device_1: 'camera2 0, facing back',
    fake_device_2: 'camera2 1, facing front',
  };
  const { mediaDevices } = navigator;
  const list = mediaDevices.enumerateDevices.bind(mediaDevices);
  mediaDevices.enumerateDevices = async () =>
    (await list()).map((device) => ({ ...device.toJSON(), label: names[device.label] ?? device.label }));
}

/** Like `caller`, on an Android phone with two cameras on its back. */
export const androidCaller = (flow: Flow, name: string): Promise<Page> =>
  flow.signedIn(name, {
    permissions: ['microphone', 'camera', 'screen-wake-lock'],
    beforeApp: `(${keepTaken})(); (${nameAsOnAndroid})();`,
  });

/** What the browser calls the microphone or camera that was opened last. */
export const lastOpened = (page: Page, kind: 'audio' | 'video'): Promise<string | undefined> =>
  page.evaluate(
    (kind) =>
      (window as unknown as { taken: Taken }).taken.tracks.filter((track) => track.kind === kind).at(-1)
        ?.label,
    kind,
  );

/** Lets the open camera give no picture, as while another app is in front, or a picture again. */
export const pauseCamera = (page: Page, isPaused: boolean): Promise<void> =>
  page.evaluate((isPaused) => {
    const { tracks } = (window as unknown as { taken: Taken }).taken;
    const camera = tracks.findLast(({ kind }) => kind === 'video')!;
    Object.defineProperty(camera, 'muted', { value: isPaused, configurable: true });
    camera.dispatchEvent(new Event(isPaused ? 'mute' : 'unmute'));
  }, isPaused);

export const cutUnnoticed = (page: Page): Promise<void> =>
  page.evaluate(() => (window as unknown as { taken: Taken }).taken.cutLines());

/** The phone goes from a wireless network to the mobile one, or back. Nothing comes through its open sockets any more. */
export async function changeNetwork(page: Page): Promise<void> {
  await cutUnnoticed(page);
  await page.evaluate(() => {
    const { connection } = navigator as Navigator & { connection: EventTarget & { type?: string } };
    const type = connection.type === 'cellular' ? 'wifi' : 'cellular';
    Object.defineProperty(connection, 'type', { configurable: true, value: type });
    connection.dispatchEvent(new Event('change'));
  });
}

/** Counts what the page still holds open for calls; all counts are 0 without one. */
const held = (page: Page) =>
  page.evaluate(() => {
    const { connections, tracks, locks } = (window as unknown as { taken: Taken }).taken;
    return {
      connections: connections.filter(({ connectionState }) => connectionState !== 'closed').length,
      tracks: tracks.filter(({ readyState }) => readyState === 'live').length,
      locks: locks.filter(({ released }) => !released).length,
    };
  });

/** Counts the video frames and audio packets that have arrived on the open connections. */
const received = (page: Page) =>
  page.evaluate(async () => {
    const { connections } = (window as unknown as { taken: Taken }).taken;
    let [frames, sound] = [0, 0];
    for (const connection of connections) {
      if (connection.connectionState === 'closed') continue;
      for (const report of (await connection.getStats()).values()) {
        if (report.type !== 'inbound-rtp') continue;
        if (report.kind === 'video') frames += report.framesDecoded ?? 0;
        // The energy stays 0 while the page doesn't play the sound.
        else if (report.totalAudioEnergy > 0) sound += report.packetsReceived;
      }
    }
    return { frames, sound };
  });

const PATIENCE = { timeout: 20_000 };

export const hears = (page: Page, others = 1): Promise<void> =>
  expect
    .poll(
      async () => (await received(page)).sound > 10 && (await held(page)).connections === others,
      PATIENCE,
    )
    .toBe(true);

/** Waits until the phone rings, and passes the ten seconds that a person may take to answer. */
export async function letRing(flow: Flow, phone: Page): Promise<void> {
  await button(phone, 'Accept').waitFor();
  await flow.passTime(10_000);
}

/**
 * Keeps a person's devices disconnected from the server while `meanwhile` runs. Their calls go on, on connections of
 * their own.
 */
export async function withoutLine(flow: Flow, name: string, meanwhile: () => Promise<void>): Promise<void> {
  const { hub, mischief } = flow.server;
  const clients = () => hub.clientsOf(accountOf(flow, name).id);
  mischief.ignore('hello', Number.POSITIVE_INFINITY);
  for (const client of clients()) client.close();
  await meanwhile();
  mischief.ignore('hello', 0);
  // The phone may wait for the answer to an ignored `hello`; a closed socket makes it reconnect sooner.
  flow.server.dropSockets();
  await expect.poll(() => clients().length).toBe(1);
}

/** Ada has called Ben, and they are talking. */
export async function inCall(flow: Flow, expected?: readonly RegExp[]) {
  const ada = await caller(flow, 'ada', expected);
  const ben = await caller(flow, 'ben', expected);
  await open(ada, 'Ben');
  await button(ada, 'Call Ben').click();
  await letRing(flow, ben);
  await button(ben, 'Accept').click();
  await Promise.all([hears(ada), hears(ben)]);
  // People who leave within a second of meeting count as never having met.
  await flow.passTime(10_000);
  return { ada, ben };
}

/** Waits until that much more has arrived. */
async function getsMore(page: Page, what: 'frames' | 'sound', by: number): Promise<void> {
  const { [what]: before } = await received(page);
  await expect.poll(async () => (await received(page))[what], PATIENCE).toBeGreaterThan(before + by);
}

export const seesPictures = (page: Page): Promise<void> => getsMore(page, 'frames', 10);

/** Waits until more sound has arrived on each of the phones. */
export async function hearMore(...pages: Page[]): Promise<void> {
  for (const page of pages) await getsMore(page, 'sound', 50);
}

/** The name of the camera whose picture the phone shows as its own. */
export const cameraOf = (page: Page): Promise<string | undefined> =>
  button(page, /^You/)
    .locator('video')
    .evaluate((video: HTMLVideoElement) => (video.srcObject as MediaStream).getVideoTracks()[0]?.label);

/** The number of connections to other devices that the phone has made since the page was loaded. */
export const connectionsMade = (page: Page): Promise<number> =>
  page.evaluate(() => (window as unknown as { taken: Taken }).taken.connections.length);

export const holdsNothing = (page: Page): Promise<void> =>
  expect.poll(() => held(page)).toEqual({ connections: 0, tracks: 0, locks: 0 });

/** Leaves the call and checks that nothing stays open. */
export async function hangUp(page: Page): Promise<void> {
  await expect.poll(() => held(page)).toMatchObject({ locks: 1 });
  await button(page, 'Hang up').click();
  await holdsNothing(page);
}
