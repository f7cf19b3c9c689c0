// All of this comes from other devices through an untrusted server. A reader may throw its own errors or return null;
// it must not fail otherwise, hang, or accept two encodings of one thing.
import { expect, test } from 'vitest';
import { b64u, concat, lp, Reader } from './bytes';
import { buildApprovalQr, parseApprovalCode, parseApprovalQr } from './devices/approvalCode';
import {
  hkFromSecret,
  openHkBundleEntries,
  openHkWrap,
  openKeySeal,
  sealHkBundle,
  sealHkWrap,
  sealKeySeal,
} from './devices/hiddenKeys';
import { doneLoopSteps, emptyKeychain, setCurrent } from './devices/keychain';
import { buildLinkQrPayload, parseLinkQrPayload } from './devices/linkQr';
import {
  decodeConfirm,
  encodeConfirm,
  type NewcomerSide,
  openKeyFrame,
  sealKeyFrame,
} from './devices/provisionRun';
import {
  approverCheckHello,
  decodeHello,
  decodeOffer,
  encodeHello,
  encodeOffer,
  newcomerHello,
} from './devices/provisionV1';
import {
  approverCheckHelloV2,
  buildPairQr,
  decodeKeyPlainV2,
  decodeOfferV2,
  encodeKeyPlainV2,
  encodeOfferV2,
  newcomerHelloV2,
  parsePairQr,
} from './devices/provisionV2';
import {
  buildRecoveryQr,
  deriveRecoveryKeys,
  encodeRecoveryCode,
  openRecoveryBlob,
  parseRecoveryCode,
  parseRecoveryQr,
  recoveryAnchor,
  sealRecoveryBlob,
} from './devices/recovery';
import {
  aik,
  aikPub,
  deviceKeys,
  deviceV2,
  recoveryOf,
  seedOf,
  startV1,
  startV2,
  xPubOf,
} from './doubles/accounts';
import { chainOf, identities, linkedAfter, linkTo, pageOf } from './doubles/chains';
import { bent, chance, damaged, garbled } from './doubles/damage';
import { SecretError, WrapError } from './errors';
import { cmkWrapForDevice, openCmkWrap, openContentKey, sealContentKey } from './mediaKeys/channelKeys';
import { parseKeyEnvelope, serializeKeyEnvelope } from './mediaKeys/contentKey';
import { openWrap, parseDevicePub, wrapForDevice } from './mediaKeys/mediaWrap';
import { decodeHeader, decodeHeaderB64, encodeHeader } from './message/header';
import { openMessageKey, signMessage, wrapMessageKey } from './message/messageKeys';
import { openMessage } from './message/openMessage';
import { decodePayload, encodePayload, type SecretPayload } from './message/payload';
import { sealMessage } from './message/sealMessage';
import { encodeAnchorBlock, readAnchorBlock } from './roster/anchor';
import { decodeHeldRoster, encodeCarriedPin, encodeHeldRoster, readCarriedPin } from './roster/carriedPin';
import { carryPin, heldRosterOf, parseStoredPin } from './roster/pin';
import { applyRosterPage } from './roster/rosterPage';
import { decodeRoster, encodeRoster, openSignedRoster, signRoster } from './roster/rosterV1';
import { decodeRosterV2, encodeRosterV2, openAnyRoster, signRosterV2 } from './roster/rosterV2';
import { sealBound } from './sealedBoxLp';

const { xSk, xPub, edSk, edPub } = deviceKeys(1);
const { sdId } = deviceV2(1);
const uuid = 'A'.repeat(22);
const hash = xPubOf(1);
const hkSk = seedOf(101);
const chain = chainOf(startV2, { devices: [deviceV2(1), deviceV2(2, 2, 2)] }, {}, {});
const pin = applyRosterPage(null, pageOf(chain.slice(0, 2)), 1, 'ana').pin!;
const reset = linkedAfter(chain[3]!);
const held = heldRosterOf(pin, new Set(), true);
const pending = { fromAikPub: identities[1]!, linked: true, wasVerified: true, at: 1 };
const carried = { ...carryPin({ ...pin, pendingChange: pending }), heldAiks: [identities[2]!] };
const link = { fromAikPub: aikPub, toAikPub: reset.aikPub, toRosterHash: hash, linkSig: linkTo(reset).link };
const anchor = { recPub: hash, anchorAikPub: aikPub, anchor: hash, links: [link] };
const contentKey = { key: seedOf(9), chunkSize: 65_536 };
const recovery = deriveRecoveryKeys(seedOf(5).slice(0, 16), 'ana');
const run: NewcomerSide & { ticket: string } = {
  flow: 'link',
  userId: 'ana',
  aSdId: sdId,
  eph: { sk: seedOf(60), pub: deviceKeys(60).xPub },
  aPub: deviceKeys(60).xPub,
  secret: seedOf(61),
  nXPub: deviceKeys(2).xPub,
  nEdPub: deviceKeys(2).edPub,
  nEdSk: deviceKeys(2).edSk,
  label: 'New phone',
  platform: 'android',
  ticket: '',
};
const message = sealMessage({
  kind: 'send',
  uuid,
  editSeq: 0,
  sentAt: 1,
  from: { userId: 'ana', sdId, aikPub, epoch: 2 },
  to: { userId: 'bob', aikPub: identities[1]!, epoch: 1 },
  heads: { from: pin.rosterHash, to: hash },
  audience: [deviceV2(1), deviceV2(2)],
  hkWrapsTo: [{ userId: 'ana', hkPub: xPubOf(101) }],
  payload: { text: 'hello', allowForwardOut: false },
});
const keyPayload = {
  aikSk: aik,
  own: { epoch: pin.epoch, rosterHash: pin.rosterHash },
  pins: [carried, { ...carried, userId: 'bob', heldRosters: [{ ...held, hkIds: [] }] }],
  burned: [deviceV2(9).sdId],
  hkSk,
  anchor,
};

/** A reader's result. Its own errors count as null; any other error is thrown on. */
function outcome<T>(read: () => T): T | null {
  try {
    return read();
  } catch (error) {
    const own = error instanceof SecretError || error instanceof WrapError;
    if (!own && !(error instanceof Error && error.message === 'not a key envelope')) throw error;
    return null;
  }
}

const whole =
  <T>(read: (reader: Reader) => T) =>
  (bytes: Uint8Array): T => {
    const reader = new Reader(bytes, 'bad-provision');
    const value = read(reader);
    reader.end();
    return value;
  };

/** A reader of bytes, and the writer that must give the very same bytes back for whatever was read. */
const codec = <T>(
  name: string,
  value: T,
  write: (value: T) => Uint8Array,
  read: (bytes: Uint8Array) => T | null,
): [string, Uint8Array, (bytes: Uint8Array) => Uint8Array | null] => [
  name,
  write(value),
  (bytes) => {
    const found = read(bytes);
    return found === null ? null : write(found);
  },
];

test.each([
  codec('roster of version 1', startV1, encodeRoster, decodeRoster),
  codec('roster of version 2', chain[1]!, encodeRosterV2, decodeRosterV2),
  codec('header', message.header, encodeHeader, decodeHeader),
  codec<SecretPayload>(
    'payload',
    { text: 'hi 😀', allowForwardOut: true, replyTo: { fromUserId: 'bob', uuid }, forwardedFrom: 'Bob' },
    (payload) => encodePayload(payload, 'send', 2),
    (bytes) => decodePayload(bytes, 'send', 2),
  ),
  codec('carried pin', carried, encodeCarriedPin, whole(readCarriedPin)),
  codec('held roster', held, encodeHeldRoster, decodeHeldRoster),
  codec('anchor block', anchor, encodeAnchorBlock, whole(readAnchorBlock)),
  codec(
    'key payload',
    { payload: keyPayload, confirmA: seedOf(8) },
    ({ payload, confirmA }) => encodeKeyPlainV2(payload, confirmA, 'ana'),
    (bytes) => decodeKeyPlainV2(bytes, 'ana') as { payload: typeof keyPayload; confirmA: typeof aik },
  ),
  codec(
    'hello',
    decodeHello(newcomerHello(run).data),
    (hello) => new Uint8Array(Buffer.from(encodeHello(hello), 'base64url')),
    (bytes) => decodeHello(b64u(bytes)),
  ),
])('a damaged %s is refused or reads back to the same bytes', (_name, sound, rewrite) => {
  expect(rewrite(sound)).toEqual(sound);
  const next = chance(7);
  const random = Array.from({ length: 300 }, () =>
    Uint8Array.from({ length: Math.floor(next() * 400) }, (_, i) => (i === 0 ? sound[0]! : next() * 256)),
  );
  for (const bytes of [...damaged(sound, 400), ...random]) {
    const again = outcome(() => rewrite(bytes));
    if (again) expect(Buffer.compare(again, bytes)).toBe(0);
  }
});

const offer = encodeOffer({ aPub: run.aPub, aSdId: sdId, userId: 'ana', aEdPub: edPub, aEdSk: edSk });
const offerV2 = b64u(
  encodeOfferV2({
    aPub: run.aPub,
    aSdId: sdId,
    userId: 'ana',
    aEdPub: edPub,
    aEdSk: edSk,
    secret: run.secret,
  }),
);
const hello = newcomerHello(run);
const helloV2 = b64u(newcomerHelloV2(run).frame);
const bytesOf = (text: string) => new Uint8Array(Buffer.from(text, 'base64url'));
const sealBind = { userId: 'ana', aikPub, epoch: 1, hkId: hkFromSecret(hkSk).hkId, sdId };
const bundle = sealHkBundle(
  [{ hkId: hkFromSecret(seedOf(102)).hkId, sk: seedOf(102) }],
  'ana',
  xPubOf(101),
  sdId,
);
const roster = signRoster(startV1, aik);
const rosterV2 = signRosterV2(startV2, aik);
const blobAnchor = {
  recPub: recovery.recPub,
  anchorAikPub: aikPub,
  anchor: recoveryAnchor(recovery.anchorKey, 'ana', aikPub, recovery.recPub),
  links: [],
};
const blob = sealRecoveryBlob({ ...blobAnchor, userId: 'ana', aikSk: aik, hkSk, epoch: 1, rosterHash: hash });
const okOnly = <T extends { readonly ok: boolean }>(result: T) => (result.ok ? result : null);

// Each of these is signed or sealed as a whole, so no changed text may open.
test.each<[string, string, (text: string) => unknown]>([
  ['signed roster of version 1', roster.roster, (text) => openSignedRoster({ ...roster, roster: text })],
  ['roster signature of version 1', roster.sig, (text) => openSignedRoster({ ...roster, sig: text })],
  ['signed roster of version 2', rosterV2.roster, (text) => openAnyRoster({ ...rosterV2, roster: text })],
  ['roster signature of version 2', rosterV2.sig, (text) => openAnyRoster({ ...rosterV2, sig: text })],
  ['offer', offer, (text) => decodeOffer(text, 'ana')],
  ['offer of version 2', offerV2, (text) => decodeOfferV2(bytesOf(text), 'ana', run.secret)],
  ['hello', hello.data, (text) => approverCheckHello(run, text)],
  ['hello of version 2', helloV2, (text) => approverCheckHelloV2(run, bytesOf(text))],
  [
    'key frame',
    sealKeyFrame({ encKey: seedOf(3), transcript: hello.transcript, plain: seedOf(4) }),
    (text) => openKeyFrame({ encKey: seedOf(3), transcript: hello.transcript, data: text }),
  ],
  [
    'message wrap',
    wrapMessageKey(seedOf(9), 'ana', uuid, 0, sdId, xPub),
    (text) => openMessageKey(text, 'ana', uuid, 0, sdId, xSk),
  ],
  [
    'hidden-key wrap',
    sealHkWrap(seedOf(9), 'ana', uuid, 0, 'bob', xPubOf(101)),
    (text) => openHkWrap(text, 'ana', uuid, 0, 'bob', hkSk),
  ],
  [
    'key seal',
    sealKeySeal(sealBind, b64u(xPub), { hkSk }),
    (text) => okOnly(openKeySeal(text, startV2, sdId, xSk)),
  ],
  ['bundle', bundle, (text) => okOnly(openHkBundleEntries(text, 'ana', hkSk, sdId))],
  ['recovery blob', blob, (text) => okOnly(openRecoveryBlob(text, 'ana', recovery))],
  [
    'media wrap',
    wrapForDevice(contentKey, 'media', 'key', xPub),
    (text) => openWrap(text, 'media', 'key', xSk),
  ],
  [
    'channel key wrap',
    cmkWrapForDevice(seedOf(7), 'channel', 1, 'key', xPub),
    (text) => openCmkWrap(text, 'channel', 1, 'key', xSk),
  ],
  [
    'content key seal',
    sealContentKey(contentKey, seedOf(7), 'channel', 1, 'media'),
    (text) => openContentKey(text, seedOf(7), 'channel', 1, 'media'),
  ],
])('no changed %s opens', (name, sound, open) => {
  expect(open(sound)).toBeTruthy();
  const takesBytes = name.endsWith('version 2') && !name.includes('roster');
  for (const text of garbled(sound, 250)) {
    // `Buffer` skips characters outside the alphabet, so another text can still mean the same bytes.
    const same = takesBytes && Buffer.compare(bytesOf(text), bytesOf(sound)) === 0;
    if (text !== sound && !same)
      expect(
        outcome(() => open(text)),
        text.slice(0, 300),
      ).toBeNull();
  }
});

// The contents of a seal come from one of the account's devices, and may be damaged all the same.
interface Opened {
  readonly ok: boolean;
  readonly reason?: string;
}
const sealFormat = (version: number, infoLabel: string, aadLabel: string) => ({
  version,
  infoLabel,
  aadLabel,
});
const bareAnchor = { ...anchor, links: [] };
const hkIdBytes = bytesOf(sealBind.hkId);
test.each<[string, Uint8Array, (plain: Uint8Array) => Opened]>([
  [
    'key seal',
    concat(Uint8Array.of(2), hkSk, encodeAnchorBlock(bareAnchor)),
    (plain) => {
      const format = sealFormat(6, 'rozerivu-secret-keyseal-v1', 'pq-skeyseal-v1');
      const bind = concat(lp('ana'), bytesOf(aikPub), Uint8Array.of(0, 0, 0, 1), hkIdBytes, bytesOf(sdId));
      const head = { ...startV2, recovery: { ...recoveryOf(120), recPub: hash } };
      return openKeySeal(b64u(sealBound(format, { bind, recipientPub: xPub, plain })), head, sdId, xSk);
    },
  ],
  [
    'recovery blob',
    concat(Uint8Array.of(1), lp('ana'), encodeAnchorBlock(blobAnchor), aik, hkSk, new Uint8Array(36)),
    (plain) => {
      const format = sealFormat(8, 'rozerivu-secret-recovery-v1', 'pq-srecovery-v1');
      const recPub = bytesOf(recovery.recPub);
      const box = sealBound(format, { bind: concat(lp('ana'), recPub), recipientPub: recPub, plain });
      return openRecoveryBlob(b64u(box), 'ana', recovery);
    },
  ],
  [
    'bundle',
    concat(Uint8Array.of(0, 2), hkIdBytes, hkSk, bytesOf(sdId), hkSk),
    (plain) => {
      const format = sealFormat(7, 'rozerivu-secret-hkbundle-v1', 'pq-shkbundle-v1');
      const bind = concat(lp('ana'), hkIdBytes, bytesOf(sdId));
      return openHkBundleEntries(
        b64u(sealBound(format, { bind, recipientPub: bytesOf(xPubOf(101)), plain })),
        'ana',
        hkSk,
        sdId,
      );
    },
  ],
])('damaged contents of a %s are read or refused', (_name, sound, open) => {
  expect(open(sound).ok).toBe(true);
  let refused = 0;
  for (const plain of damaged(sound, 150)) {
    if (plain.length % 3 !== 1 && plain.length !== sound.length) continue;
    const opened = open(plain);
    // The seal itself is valid; only its contents are damaged.
    expect(opened.reason).not.toBe('no-open');
    if (!opened.ok) refused++;
  }
  expect(refused).toBeGreaterThan(40);
});

// Texts that people type or scan have more than one spelling by design.
test.each<[string, string, (text: string) => unknown]>([
  ['header text', message.headerB64, decodeHeaderB64],
  ['key envelope', serializeKeyEnvelope(contentKey), parseKeyEnvelope],
  ['device key', b64u(xPub), parseDevicePub],
  ['confirmation', encodeConfirm(seedOf(1)), decodeConfirm],
  ['approval code', '0123456789ABCDEF', parseApprovalCode],
  ['recovery code', encodeRecoveryCode(seedOf(5).slice(0, 16)), parseRecoveryCode],
  ['approval QR', buildApprovalQr({ userId: 'ana', sdId, secret: seedOf(1).slice(0, 10) }), parseApprovalQr],
  ['recovery QR', buildRecoveryQr('ana', seedOf(5).slice(0, 16)), (text) => parseRecoveryQr(text, 'ana')],
  [
    'pair QR',
    buildPairQr({ userId: 'ana', aSdId: sdId, aPub: run.aPub, ticket: `p_${uuid}`, secret: run.secret }),
    (text) => parsePairQr(text, 'ana'),
  ],
  ['sign-in QR', buildLinkQrPayload({ url: 'https://a.example', code: 'c' }), parseLinkQrPayload],
  ['stored pin', JSON.stringify(pin), (text) => parseStoredPin(text, 'ana', 1)],
])('a garbled %s is read or refused, and causes no other error', (_name, sound, read) => {
  expect(read(sound)).toBeTruthy();
  expect(() => {
    for (const text of garbled(sound, 400)) outcome(() => read(text));
  }).not.toThrow();
});

test('a damaged roster page never moves a pin to anything but the honest chain', () => {
  const honest = new Set(chain.map((entry) => openAnyRoster(signRosterV2(entry, aik)).hash));
  const away = {
    ...pageOf(chain),
    chainAikPub: aikPub,
    links: [linkTo(reset)],
    current: pageOf([reset]).current!,
  };
  for (const page of [pageOf(chain), away, pageOf([reset], { inbound: linkTo(reset) })]) {
    for (const bad of bent(page, 250)) {
      if (typeof bad !== 'object' || !bad) continue;
      const { pin: after } = applyRosterPage(pin, bad, 2, 'ana');
      const settled = after!.tampered || after!.pendingChange || honest.has(after!.rosterHash);
      expect(settled, JSON.stringify(bad).slice(0, 500)).toBeTruthy();
    }
  }
});

test('a damaged envelope opens to the message or says why not', async () => {
  const sound = {
    header: message.headerB64,
    ct: message.ct,
    sig: signMessage({ edSk, headerBytes: message.headerBytes, ctHash: message.ctHash }),
    wrap: message.wraps[0]!.wrap,
    hkWraps: message.hkWraps,
  };
  const context = {
    myUserId: 'ana',
    peerId: 'bob',
    mySdId: sdId,
    pins: { own: pin, peer: null },
    rowAt: 1,
    fetched: true,
    ownFetched: true,
    rowIsNew: true,
    unwrap: async ({ wrap }: { wrap: string }) => openMessageKey(wrap, 'ana', uuid, 0, sdId, xSk),
  };
  for (const envelope of [sound, ...bent(sound, 300)]) {
    if (typeof envelope !== 'object' || !envelope) continue;
    const opened = await openMessage(envelope, context);
    expect(opened.ok ? opened.payload.text : typeof opened.reason).toBe(opened.ok ? 'hello' : 'string');
  }
});

test('the done loop ends, with the keychain intact, whatever the server answers', () => {
  const { hkId } = hkFromSecret(hkSk);
  const keychain = setCurrent(emptyKeychain(), hkSk);
  const answers = {
    retained: { retained: [{ hkId, makers: [sdId] }], evicted: [{ hkId, makerSdId: sdId }] },
    bundles: [{ bundle, madeBySdId: sdId }],
    put: null,
  };
  for (const bad of bent(answers, 200)) {
    const listing = { order: [hkFromSecret(seedOf(102)).hkId, hkId], complete: true };
    const head = { hkId, hkPub: xPubOf(101) };
    const steps = doneLoopSteps(keychain, { userId: 'ana', mySdId: sdId, head, canPut: true, listing });
    let step = steps.next();
    for (let asked = 0; !step.done; asked++) {
      expect(asked).toBeLessThan(12);
      step = steps.next(bad?.[step.value.kind]);
    }
    expect(step.value.keychain.current).toEqual(keychain.current);
  }
});
