// Watches every secret that passes through the cryptography: once a step is done, by success or failure, only
// what it was given and what it gives back may still hold one.
import { expect, test, vi } from 'vitest';
import {
  hkFromSecret,
  openHkBundleEntries,
  openKeySeal,
  sealHkBundle,
  sealKeySeal,
} from './devices/hiddenKeys';
import { addCached, emptyKeychain, makeOwnBundle, openBundles, setCurrent } from './devices/keychain';
import { type NewcomerSide, newLinkSecret, newProvisionEphemeral } from './devices/provisionRun';
import { approverKeyFrameV2, newcomerHelloV2, newcomerOpenKeyV2 } from './devices/provisionV2';
import { deriveRecoveryKeys, openRecoveryBlob, recoveryAnchor, sealRecoveryBlob } from './devices/recovery';
import { aik, aikPub, deviceKeys, deviceV2, recoveryOf, seedOf, startV2, xPubOf } from './doubles/accounts';
import { identities } from './doubles/chains';
import { openMessageKey, signMessage } from './message/messageKeys';
import { openMessage } from './message/openMessage';
import { sealMessage } from './message/sealMessage';
import { pinOf } from './roster/pin';
import { openAnyRoster, signRosterV2 } from './roster/rosterV2';

const { touched, note } = vi.hoisted(() => {
  const touched = new Set<Uint8Array>();
  const note = <T extends Uint8Array>(secret: T): T => {
    touched.add(secret);
    return secret;
  };
  return { touched, note };
});

vi.mock('../platform/crypto/crypto', async (original) => {
  const real = await original<typeof import('../platform/crypto/crypto')>();
  return {
    ...real,
    hkdfSha256: (input) => note(real.hkdfSha256({ ...input, ikm: note(input.ikm) })),
    hmacSha256: (key, data) => real.hmacSha256(note(key), data),
  } satisfies typeof real;
});

vi.mock('../platform/crypto/curves', async (original) => {
  const real = await original<typeof import('../platform/crypto/curves')>();
  return {
    ...real,
    x25519Shared: (sk, pub) => note(real.x25519Shared(note(sk), pub)),
  } satisfies typeof real;
});

vi.mock('../platform/crypto/aesGcm', async (original) => {
  const real = await original<typeof import('../platform/crypto/aesGcm')>();
  return {
    aesGcmSeal: (input) => real.aesGcmSeal({ ...input, key: note(input.key), plain: note(input.plain) }),
    aesGcmOpen: (input) => note(real.aesGcmOpen({ ...input, key: note(input.key) })),
  } satisfies typeof real;
});

function* arraysIn(value: unknown): Generator<Uint8Array> {
  if (value instanceof Uint8Array) yield value;
  else if (value instanceof Map) yield* arraysIn([...value]);
  else if (typeof value === 'object' && value !== null) {
    for (const part of Object.values(value)) yield* arraysIn(part);
  }
}

const { xSk } = deviceKeys(1);
const { sdId, xPub } = deviceV2(1);
const hkSk = seedOf(101);
const rk = seedOf(5).slice(0, 16);
const uuid = 'A'.repeat(22);
const pin = pinOf(openAnyRoster(signRosterV2(startV2, aik)), 'ana', 1);

const message = {
  kind: 'send',
  uuid,
  editSeq: 0,
  sentAt: 1,
  from: { userId: 'ana', sdId, aikPub, epoch: 1 },
  to: { userId: 'bob', aikPub: identities[1]!, epoch: 1 },
  audience: [deviceV2(1)],
  hkWrapsTo: [{ userId: 'ana', hkPub: xPubOf(101) }],
  payload: { text: 'hello', allowForwardOut: false },
} as const;
const sealed = sealMessage(message);
const envelope = {
  header: sealed.headerB64,
  ct: sealed.ct,
  sig: signMessage({ edSk: deviceKeys(1).edSk, headerBytes: sealed.headerBytes, ctHash: sealed.ctHash }),
  wrap: sealed.wraps[0]!.wrap,
};
const opening = (unwrap: () => Uint8Array | null) =>
  openMessage(envelope, {
    myUserId: 'ana',
    peerId: 'bob',
    mySdId: sdId,
    pins: { own: pin, peer: null },
    rowAt: 1,
    fetched: false,
    ownFetched: false,
    rowIsNew: false,
    unwrap: async () => unwrap(),
  });

const sealBind = { userId: 'ana', aikPub, epoch: 1, hkId: hkFromSecret(hkSk).hkId, sdId };
const keySeal = sealKeySeal(sealBind, xPub, { hkSk });
const bundle = sealHkBundle(
  [{ hkId: hkFromSecret(seedOf(102)).hkId, sk: seedOf(102) }],
  'ana',
  xPubOf(101),
  sdId,
);
const keychain = setCurrent(emptyKeychain(), hkSk);
const listing = { order: [102, 101].map((n) => hkFromSecret(seedOf(n)).hkId), complete: true };
const recovery = deriveRecoveryKeys(rk, 'ana');
const blob = {
  userId: 'ana',
  recPub: recovery.recPub,
  anchorAikPub: aikPub,
  anchor: recoveryAnchor(recovery.anchorKey, 'ana', aikPub, recovery.recPub),
  links: [],
  aikSk: aik,
  hkSk,
  epoch: 1,
  rosterHash: pin.rosterHash,
};
const stranger = { ...recovery, anchorKey: seedOf(6) };
const recoveryBlob = sealRecoveryBlob(blob);
const eph = newProvisionEphemeral();
const run: NewcomerSide & { ticket: string } = {
  flow: 'link',
  userId: 'ana',
  aSdId: sdId,
  eph,
  aPub: eph.pub,
  secret: newLinkSecret(),
  nXPub: deviceKeys(2).xPub,
  nEdPub: deviceKeys(2).edPub,
  nEdSk: deviceKeys(2).edSk,
  label: 'New',
  platform: 'android',
  ticket: '',
};
const { transcript } = newcomerHelloV2(run);
const keys = { aikSk: aik, own: { epoch: 1, rosterHash: pin.rosterHash }, pins: [], burned: [], hkSk };
const keyFrame = approverKeyFrameV2(run, eph.pub, transcript, keys, 'ana').data;

test.each<[string, unknown, () => unknown]>([
  ['sealing a message', null, () => sealMessage(message)],
  [
    'a message that cannot be sealed',
    null,
    () => sealMessage({ ...message, payload: { ...message.payload, text: '' } }),
  ],
  ['opening a message', xSk, () => opening(() => openMessageKey(envelope.wrap, 'ana', uuid, 0, sdId, xSk))],
  ['a message with another key', null, () => opening(() => seedOf(66))],
  ['sealing a key', hkSk, () => sealKeySeal(sealBind, xPub, { hkSk })],
  ['opening a key seal', xSk, () => openKeySeal(keySeal, startV2, sdId, xSk)],
  [
    'a key seal that lacks its anchor',
    xSk,
    () => openKeySeal(keySeal, { ...startV2, recovery: recoveryOf(120) }, sdId, xSk),
  ],
  ['opening a bundle', hkSk, () => openHkBundleEntries(bundle, 'ana', hkSk, sdId)],
  [
    'gathering keys',
    null,
    () => openBundles(keychain, 'ana', listing.order[1]!, [{ bundle, madeBySdId: sdId }], listing),
  ],
  [
    'making a bundle',
    null,
    () =>
      makeOwnBundle(
        addCached(keychain, { hkId: listing.order[0]!, sk: seedOf(102) }),
        'ana',
        sdId,
        xPubOf(101),
        listing,
      ),
  ],
  ['sealing for recovery', blob, () => sealRecoveryBlob(blob)],
  ['recovering', recovery, () => openRecoveryBlob(recoveryBlob, 'ana', recovery)],
  ['a blob that does not fit', stranger, () => openRecoveryBlob(recoveryBlob, 'ana', stranger)],
  ['handing the keys over', run, () => approverKeyFrameV2(run, eph.pub, transcript, keys, 'ana')],
  [
    'keys that cannot be handed over',
    run,
    () =>
      approverKeyFrameV2(run, eph.pub, transcript, { ...keys, own: { epoch: -1, rosterHash: '' } }, 'ana'),
  ],
  ['receiving the keys', run, () => newcomerOpenKeyV2(run, transcript, keyFrame, 'ana')],
  ['keys for another account', run, () => newcomerOpenKeyV2(run, transcript.with(0, 1), keyFrame, 'ana')],
])('no secret stays behind after %s', async (_what, given, step) => {
  touched.clear();
  let result: unknown;
  try {
    result = await step();
  } catch (error) {
    expect(error).toMatchObject({ name: 'SecretError' });
  }
  const known = new Set(arraysIn([given, result]));
  const left = [...touched].filter((secret) => !known.has(secret) && secret.some((byte) => byte !== 0));
  expect(touched.size).toBeGreaterThan(0);
  expect(left).toEqual([]);
});
