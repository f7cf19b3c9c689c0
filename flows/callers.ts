// Phones that call, and what really goes from one to another.
import type { Page } from 'playwright-core';
import { test as anyTime, expect, type Flow } from './harness';
import { accountOf, button, open } from './steps';

/** Has a start, so that time can pass at once. */
export const test = anyTime.override('startsAt', Date.parse('2026-12-01T10:00:00Z'));

/** All that a page has ever taken for calls. */
interface Taken {
  readonly connections: RTCPeerConnection[];
  readonly tracks: MediaStreamTrack[];
  readonly locks: WakeLockSentinel[];
  /** Nothing passes any more on the lines that are open, and nobody hears of it. */
  cutLines(): void;
}

/** Keeps it where a test can ask for it. */
function keepTaken() {
  const lines = new Set<WebSocket>();
  const taken: Taken = {
    ...{ connections: [], tracks: [], locks: [] },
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

/** Somebody who lives on the server, with a camera and a microphone. */
export const caller = (flow: Flow, name: string, expected: readonly RegExp[] = []): Promise<Page> =>
  flow.signedIn(name, {
    permissions: ['microphone', 'camera', 'screen-wake-lock'],
    ahead: keepTaken,
    expected,
  });

export const cutUnnoticed = (page: Page): Promise<void> =>
  page.evaluate(() => (window as unknown as { taken: Taken }).taken.cutLines());

/** What the page still holds for a call; nothing without one. */
const held = (page: Page) =>
  page.evaluate(() => {
    const { connections, tracks, locks } = (window as unknown as { taken: Taken }).taken;
    return {
      connections: connections.filter(({ connectionState }) => connectionState !== 'closed').length,
      tracks: tracks.filter(({ readyState }) => readyState === 'live').length,
      locks: locks.filter(({ released }) => !released).length,
    };
  });

/** How much has come in from those who are still connected. */
const received = (page: Page) =>
  page.evaluate(async () => {
    const { connections } = (window as unknown as { taken: Taken }).taken;
    let [frames, sound] = [0, 0];
    for (const connection of connections) {
      if (connection.connectionState === 'closed') continue;
      for (const report of (await connection.getStats()).values()) {
        if (report.type !== 'inbound-rtp') continue;
        if (report.kind === 'video') frames += report.framesDecoded ?? 0;
        // What the page doesn't play has no energy.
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

/** As long as people take to find the phone that rings. */
export async function letRing(flow: Flow, phone: Page): Promise<void> {
  await button(phone, 'Accept').waitFor();
  await flow.passTime(10_000);
}

/** The line between the server and somebody's phone is gone meanwhile; their calls have lines of their own. */
export async function withoutLine(flow: Flow, name: string, meanwhile: () => Promise<void>): Promise<void> {
  const { hub, mischief } = flow.server;
  const clients = () => hub.clientsOf(accountOf(flow, name).id);
  mischief.ignore('hello', Number.POSITIVE_INFINITY);
  for (const client of clients()) client.close();
  await meanwhile();
  mischief.ignore('hello', 0);
  // Or the phone would wait for its answer before it tries anew.
  flow.server.dropSockets();
  await expect.poll(() => clients().length).toBe(1);
}

/** Ada has rung Ben, and they talk. */
export async function inCall(flow: Flow, expected?: readonly RegExp[]) {
  const ada = await caller(flow, 'ada', expected);
  const ben = await caller(flow, 'ben', expected);
  await open(ada, 'Ben');
  await button(ada, 'Call Ben').click();
  await letRing(flow, ben);
  await button(ben, 'Accept').click();
  await Promise.all([hears(ada), hears(ben)]);
  // Who went at once would never have been there.
  await flow.passTime(10_000);
  return { ada, ben };
}

export const seesPictures = (page: Page): Promise<void> =>
  expect.poll(async () => (await received(page)).frames, PATIENCE).toBeGreaterThan(10);

/** Sound goes on coming in on all of them. */
export async function hearMore(...pages: Page[]): Promise<void> {
  for (const page of pages) {
    const { sound } = await received(page);
    await expect.poll(async () => (await received(page)).sound, PATIENCE).toBeGreaterThan(sound + 50);
  }
}

export const holdsNothing = (page: Page): Promise<void> =>
  expect.poll(() => held(page)).toEqual({ connections: 0, tracks: 0, locks: 0 });

/** Leaves, and nothing stays open. */
export async function hangUp(page: Page): Promise<void> {
  await expect.poll(() => held(page)).toMatchObject({ locks: 1 });
  await button(page, 'Hang up').click();
  await holdsNothing(page);
}
