import { b64u } from '../src/e2e/bytes';
import { aikPub, otherAikPub, startV2, successorOf } from '../src/e2e/doubles/accounts';
import { chainOf, pageOf } from '../src/e2e/doubles/chains';
import { generateSecretDeviceKeys, isAcceptableSigningPub, type SecretDeviceKeys } from '../src/e2e/keys';
import { openMessageKey, signMessage } from '../src/e2e/message/messageKeys';
import { openMessage } from '../src/e2e/message/openMessage';
import { sealMessage } from '../src/e2e/message/sealMessage';
import { rosterDeviceOf } from '../src/e2e/roster/rosterDevice';
import { applyRosterPage, openPageAhead } from '../src/e2e/roster/rosterPage';
import type { RosterDevice } from '../src/e2e/roster/rosterTypes';
import { systemClock } from '../src/platform/clock';
import { randomBytes } from '../src/platform/crypto/crypto';
import { ed25519Sign, ed25519Verify, x25519Public, x25519Shared } from '../src/platform/crypto/curves';
import { type Figure, longestBlock } from './measure';

const DEVICES = 10;
const ROUNDS = 41;
const PAGE_ROUNDS = 5;
const MESSAGES_A_ROUND = 3;
const BLOCKED_MAX_MS = 50;

const deviceOf = (keys: SecretDeviceKeys, addedEpoch: number, via: number): RosterDevice => ({
  ...rosterDeviceOf(keys, 'Phone', 'android', 1, addedEpoch),
  via,
});
const newDevices = (count: number, addedEpoch: number): RosterDevice[] =>
  Array.from({ length: count }, () => deviceOf(generateSecretDeviceKeys(), addedEpoch, 2));

/** One device writes to ten, and one of those reads the message. */
function createExchange(keys: SecretDeviceKeys): () => Promise<void> {
  const first = deviceOf(keys, 1, 1);
  const start = { ...startV2, devices: [first] };
  const roster = successorOf(start, { devices: [first, ...newDevices(DEVICES - 1, 2)] });
  const pin = applyRosterPage(null, pageOf([start, roster]), 1, 'ana').pin!;
  const context = {
    myUserId: 'ana',
    peerId: 'bob',
    mySdId: keys.sdId,
    pins: { own: pin, peer: null },
    rowAt: 1,
    fetched: false,
    ownFetched: false,
    rowIsNew: false,
    unwrap: async ({ wrap, fromUserId, uuid, editSeq }: Parameters<Unwrap>[0]) =>
      openMessageKey(wrap, fromUserId, uuid, editSeq, keys.sdId, keys.xSk),
  };
  return async () => {
    const sealed = sealMessage({
      kind: 'send',
      uuid: b64u(randomBytes(16)),
      editSeq: 0,
      sentAt: 1,
      from: { userId: 'ana', sdId: keys.sdId, aikPub, epoch: 2 },
      to: { userId: 'bob', aikPub: otherAikPub, epoch: 1 },
      heads: { from: pin.rosterHash, to: pin.rosterHash },
      audience: roster.devices,
      payload: { text: 'See you at ten, in the small room.', allowForwardOut: false },
    });
    const opened = await openMessage(
      {
        header: sealed.headerB64,
        ct: sealed.ct,
        sig: signMessage({ edSk: keys.edSk, headerBytes: sealed.headerBytes, ctHash: sealed.ctHash }),
        wrap: sealed.wraps.find((wrap) => wrap.sdId === keys.sdId)!.wrap,
      },
      context,
    );
    if (!opened.ok) throw new Error(`The message did not open: ${opened.reason}`);
  };
}

type Unwrap = Parameters<typeof openMessage>[1]['unwrap'];

/**
 * The curve operations that no implementation could leave out: a one-time key and a shared secret for each device, and
 * the signature.
 */
function bareCurves({ xSk, xPub, edSk, edPub }: SecretDeviceKeys): void {
  for (let device = 0; device < DEVICES; device++) {
    const once = randomBytes(32);
    x25519Public(once);
    x25519Shared(once, xPub);
  }
  const signed = randomBytes(600);
  if (!ed25519Verify(ed25519Sign(edSk, signed), signed, edPub))
    throw new Error('The signature does not hold');
  x25519Public(xSk);
  x25519Shared(xSk, xPub);
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  for (let i = 0; i < MESSAGES_A_ROUND; i++) await work();
  return (performance.now() - start) / MESSAGES_A_ROUND;
}

async function messages(): Promise<Figure> {
  const keys = generateSecretDeviceKeys();
  const exchange = createExchange(keys);
  const times: { whole: number; bare: number }[] = [];
  for (let round = -2; round < ROUNDS; round++) {
    const time = { whole: await timeOf(exchange), bare: await timeOf(() => bareCurves(keys)) };
    if (round >= 0) times.push(time);
  }
  times.sort((a, b) => a.whole / a.bare - b.whole / b.bare);
  const { whole, bare } = times[Math.floor(ROUNDS / 2)]!;
  return {
    name: 'A secret message sealed for 10 devices and opened, against the bare curve operations',
    ratio: whole / bare,
    limit: 1.3,
    measured: `${whole.toFixed(1)} ms against ${bare.toFixed(1)} ms`,
  };
}

async function fullestPage(): Promise<Figure> {
  // Sixteen rosters of sixteen devices, each with new keys.
  const start = { ...startV2, devices: newDevices(1, 1).map((device) => ({ ...device, via: 1 })) };
  const changes = Array.from({ length: 15 }, (_, n) => ({
    devices: newDevices(16, n + 2),
    hk: { hkPub: b64u(generateSecretDeviceKeys().xPub), hkEpoch: n + 2 },
  }));
  const page = pageOf(chainOf(start, ...changes));
  const rounds: { readonly blocked: number; readonly whole: number }[] = [];
  for (let round = 0; round < PAGE_ROUNDS; round++) {
    // Judged keys are cached, and creating the page has judged all of its keys: fill the cache with others.
    for (let i = 0; i < 4096; i++) isAcceptableSigningPub(randomBytes(32));
    const begin = performance.now();
    const blocked = await longestBlock(async () => {
      await openPageAhead(page, systemClock);
      const { pin, needMore } = applyRosterPage(null, page, 1, 'ana');
      if (pin?.epoch !== 16 || needMore) throw new Error('The page was not walked');
    });
    rounds.push({ blocked, whole: performance.now() - begin });
  }
  rounds.sort((a, b) => a.blocked - b.blocked);
  const { blocked, whole } = rounds[PAGE_ROUNDS >> 1]!;
  return {
    name: 'The longest time that a page of 16 rosters blocks the thread, against 50 ms',
    ratio: blocked / BLOCKED_MAX_MS,
    limit: 1,
    measured: `${blocked.toFixed(1)} ms of ${whole.toFixed(0)} ms`,
  };
}

export const e2e = async (): Promise<Figure[]> => [await messages(), await fullestPage()];
