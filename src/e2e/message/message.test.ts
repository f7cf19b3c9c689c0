import { describe, expect, test } from 'vitest';
import { b64u, concat } from '../bytes';
import { openHkWrap } from '../devices/hiddenKeys';
import { deviceKeys, deviceV2, recoveryOf, seedOf, startV1, startV2, xPubOf } from '../doubles/accounts';
import { chainOf, identities, seedFor, signed } from '../doubles/chains';
import { heldRosterOf, pinOf } from '../roster/pin';
import type { RosterPin, SecretRosterV2 } from '../roster/rosterTypes';
import { signRoster } from '../roster/rosterV1';
import { hkIdOf, openAnyRoster } from '../roster/rosterV2';
import { walk } from '../roster/rosterWalk';
import { deviceAt } from './deviceStanding';
import { decodeHeader, decodeHeaderB64, encodeHeader, type SecretHeader } from './header';
import {
  envelopeDigest,
  isCtShape,
  openMessageKey,
  signMessage,
  verifyMessage,
  versionKey,
  wrapMessageKey,
} from './messageKeys';
import { openMessage, type SecretEnvelope, type SecretOpenContext } from './openMessage';
import { decodePayload, encodePayload, type SecretPayload } from './payload';
import { type SealMessageInput, sealMessage } from './sealMessage';

const [ana, bob] = identities as [string, string];
const uuid = `${'u'.repeat(21)}g`;
const hash = xPubOf(1);

const pinned = (rosters: readonly SecretRosterV2[]): RosterPin => {
  const [first, ...rest] = rosters.map(signed);
  const { userId } = rosters[0]!;
  return walk(pinOf(openAnyRoster(first!), userId, 5), rest, userId, []);
};
const anaPin = pinned(chainOf(startV2, { devices: [deviceV2(1), deviceV2(2, 2, 2)] }));
const bobStart: SecretRosterV2 = {
  ...startV2,
  userId: 'bob',
  aikPub: bob,
  devices: [deviceV2(3)],
  hk: { hkPub: xPubOf(103), hkEpoch: 1 },
};
const bobPin = pinned([bobStart]);

describe('the header', () => {
  const v1: SecretHeader = {
    kind: 'send',
    uuid,
    editSeq: 0,
    sentAt: 1000,
    from: { userId: 'ana', sdId: deviceV2(1).sdId, aikPub: ana, epoch: 2 },
    to: { userId: 'bob', aikPub: bob, epoch: 1 },
    audience: [1, 2, 3].map((n) => deviceV2(n).sdId).sort(),
    nonce: 'n'.repeat(16),
    keyCommit: hash,
  };
  const v2: SecretHeader = {
    ...v1,
    version: 2,
    from: { ...v1.from, head: hash },
    to: { ...v1.to, head: hash },
  };

  test('has one spelling, whatever the order of the audience', () => {
    for (const header of [v1, v2]) {
      const bytes = encodeHeader(header);
      expect(encodeHeader({ ...header, audience: header.audience.toReversed() })).toEqual(bytes);
      const read = decodeHeader(bytes);
      expect({ ...read, audience: read.audience.toSorted() }).toEqual(header);
      const [a, b] = [bytes.length - 92, bytes.length - 76];
      const swapped = concat(
        bytes.slice(0, a),
        bytes.slice(b, b + 16),
        bytes.slice(a, b),
        bytes.slice(b + 16),
      );
      expect(() => decodeHeader(swapped)).toThrow('not canonical');
    }
    expect(encodeHeader(v2).length - encodeHeader(v1).length).toBe(64);
  });

  test('of the largest size fits exactly', () => {
    const audience = [...Array(32).keys()].map((n) => deviceV2(n + 1).sdId);
    const large = (header: SecretHeader) => ({
      ...header,
      from: { ...header.from, userId: 'a'.repeat(128) },
      to: { ...header.to, userId: 'b'.repeat(128) },
      audience,
    });
    expect([v1, v2].map((header) => encodeHeader(large(header)).length)).toEqual([935, 999]);
  });

  test.each<[string, Partial<SecretHeader>]>([
    ['version', { version: 3 as never }],
    ['head hashes vs version', { version: 2 }],
    ['head hashes vs version', { from: { ...v1.from, head: hash } }],
    ['kind', { kind: 'other' as never }],
    ['editSeq/kind', { kind: 'edit' }],
    ['editSeq/kind', { editSeq: 1 }],
    ['userId', { to: { ...v1.to, userId: '' } }],
    ['to self', { to: { ...v1.to, userId: 'ana' } }],
    ['epoch', { to: { ...v1.to, epoch: 0 } }],
    ['audience size', { audience: [] }],
    ['audience dup', { audience: [...v1.audience, deviceV2(1).sdId] }],
    ['sender not in audience', { audience: [deviceV2(2).sdId] }],
    ['u64', { sentAt: -1 }],
    ['toAikPub not acceptable', { to: { ...v1.to, aikPub: 'A'.repeat(43) } }],
  ])('is refused with "%s"', (message, changes) => {
    expect(() => encodeHeader({ ...v1, ...changes })).toThrow(new RegExp(`^${message}$`));
  });

  test('text must be canonical', () => {
    const bytes = encodeHeader(v1);
    expect(decodeHeaderB64(b64u(bytes)).bytes).toEqual(bytes);
    expect(() => decodeHeaderB64(`${b64u(bytes)}=`)).toThrow('header is not base64url');
    expect(() => decodeHeaderB64('AB')).toThrow('header not canonical base64url');
    expect(() => decodeHeader(concat(bytes, bytes.slice(0, 1)))).toThrow('trailing bytes');
  });
});

describe('the payload', () => {
  const plain: SecretPayload = { text: 'hi 😀', allowForwardOut: true };
  const full = { ...plain, replyTo: { fromUserId: 'bob', uuid }, forwardedFrom: 'é'.repeat(64) };

  test('reads back in both versions, up to the longest text', () => {
    for (const payload of [plain, full, { ...plain, text: '€'.repeat(2000) }]) {
      for (const version of [1, 2] as const) {
        expect(decodePayload(encodePayload(payload, 'send', version), 'edit', version)).toEqual(payload);
      }
    }
    const long = { ...full, text: '€'.repeat(50_000) };
    expect(decodePayload(encodePayload(long, 'send', 2), 'send', 2)).toEqual(long);
    const consent = { text: '', allowForwardOut: false };
    expect(decodePayload(encodePayload(consent, 'control'), 'control')).toEqual(consent);
  });

  test.each<[string, Partial<SecretPayload>, 'control'?]>([
    ['text', { text: '€'.repeat(2001) }],
    ['text', { text: ' \n\u00a0' }],
    ['text', { text: 'a\ud800' }],
    ['text', { text: '\ufeffa' }],
    ['text', {}, 'control'],
    ['control carries content', { text: '', replyTo: full.replyTo }, 'control'],
    ['allowOut', { allowForwardOut: 1 as never }],
    ['replyTo', { replyTo: { fromUserId: '', uuid } }],
    ['forwardedFrom', { forwardedFrom: '' }],
    ['forwardedFrom', { forwardedFrom: 'a'.repeat(65) }],
  ])('is refused with "%s" for %j', (message, changes, kind = 'send' as never) => {
    expect(() => encodePayload({ ...plain, ...changes }, kind)).toThrow(new RegExp(`^${message}$`));
  });

  test('of another version, or with an unknown flag, is refused', () => {
    const bytes = encodePayload(plain, 'send');
    expect(() => decodePayload(bytes, 'send', 2)).toThrow('version');
    expect(() => decodePayload(bytes.with(1, 12), 'send')).toThrow('flags');
    expect(() => decodePayload(bytes, 'control')).toThrow('text');
  });
});

const input: SealMessageInput = {
  kind: 'send',
  uuid,
  editSeq: 0,
  sentAt: 1_000_000,
  from: { userId: 'ana', sdId: deviceV2(1).sdId, aikPub: ana, epoch: 2 },
  to: { userId: 'bob', aikPub: bob, epoch: 1 },
  heads: { from: anaPin.rosterHash, to: bobPin.rosterHash },
  audience: [3, 1].map((n) => deviceV2(n)),
  hkWrapsTo: [{ userId: 'bob', hkPub: xPubOf(103) }],
  payload: { text: 'hello', allowForwardOut: false },
};

/** The message as the server delivers it to device `to`. */
function delivered(changes: Partial<SealMessageInput> = {}, to = 3, signer = 1) {
  const sealed = sealMessage({ ...input, ...changes });
  const envelope: SecretEnvelope = {
    header: sealed.headerB64,
    ct: sealed.ct,
    sig: signMessage({
      edSk: deviceKeys(signer).edSk,
      headerBytes: sealed.headerBytes,
      ctHash: sealed.ctHash,
    }),
    wrap: sealed.wraps.find((wrap) => wrap.sdId === deviceV2(to).sdId)?.wrap,
    hkWraps: sealed.hkWraps,
  };
  return envelope;
}

const atBob = (changes: Partial<SecretOpenContext> = {}, device = 3): SecretOpenContext => ({
  myUserId: 'bob',
  peerId: 'ana',
  mySdId: deviceV2(device).sdId,
  pins: { own: bobPin, peer: anaPin },
  rowAt: input.sentAt,
  fetched: false,
  ownFetched: false,
  rowIsNew: true,
  unwrap: async ({ wrap, fromUserId, uuid: id, editSeq }) =>
    openMessageKey(wrap, fromUserId, id, editSeq, deviceV2(device).sdId, deviceKeys(device).xSk),
  ...changes,
});

const bobHk = (held: boolean): SecretOpenContext['hk'] => ({
  held: new Set(held ? [hkIdOf(xPubOf(103))] : []),
  listed: new Set([hkIdOf(xPubOf(103))]),
  unwrap: async ({ wrap, fromUserId, uuid: id, editSeq }) =>
    openHkWrap(wrap, fromUserId, id, editSeq, 'bob', seedOf(103)),
});

describe('a sealed message', () => {
  test('opens on a device of the audience', async () => {
    const opened = await openMessage(delivered(), atBob());
    expect(opened).toMatchObject({
      ok: true,
      payload: input.payload,
      warnings: [],
      deviceLabel: 'Device 1',
      audit: { alerts: [] },
    });
    expect(opened).not.toHaveProperty('viaHk');
  });

  test('opens through the hidden key on a device that came later, or once the key has come', async () => {
    const late = { ...delivered(), wrap: undefined };
    expect(await openMessage(late, atBob({ hk: bobHk(true) }, 4))).toMatchObject({ ok: true, viaHk: true });
    const early = await openMessage(late, atBob({ hk: bobHk(false) }, 4));
    expect(early).toMatchObject({ ok: false, reason: 'no-key', retry: true });
    expect(await openMessage(late, atBob({}, 4))).toMatchObject({ reason: 'not-for-device' });
    expect(await openMessage(late, atBob())).toMatchObject({ reason: 'no-key' });
    const sixth = [...Array(5).fill({ hkId: 'x', wrap: '' }), ...late.hkWraps!];
    const flooded = await openMessage({ ...late, hkWraps: sixth }, atBob({ hk: bobHk(true) }, 4));
    expect(flooded).toMatchObject({ reason: 'not-for-device' });
  });

  test('keeps the order of its audience, and takes one hidden key an account', () => {
    const sealed = sealMessage(input);
    expect(sealed.wraps.map((wrap) => wrap.sdId)).toEqual(input.audience.map((device) => device.sdId));
    const twice = [...input.hkWrapsTo!, ...input.hkWrapsTo!];
    expect(() => sealMessage({ ...input, hkWrapsTo: twice })).toThrow('one HK wrap per owner');
  });

  test('has a key that is bound to the message and the device', () => {
    const { sdId, xPub } = deviceV2(3);
    const wrap = wrapMessageKey(seedOf(9), 'ana', uuid, 1, sdId, deviceKeys(3).xPub);
    const { xSk } = deviceKeys(3);
    expect(openMessageKey(wrap, 'ana', uuid, 1, sdId, xSk)).toEqual(seedOf(9));
    expect(openMessageKey(wrap, 'ana', uuid, 2, sdId, xSk)).toBeNull();
    expect(openMessageKey(wrap, 'ana', uuid, 1, deviceV2(1).sdId, xSk)).toBeNull();
    expect(() =>
      sealMessage({ ...input, audience: [{ sdId: deviceV2(1).sdId, xPub: xPub.slice(1) }] }),
    ).toThrow('xPub is not exactly 32 bytes');
  });

  test('is signed for its version, and named by what it is a version of', () => {
    const [one, two] = [sealMessage(input), sealMessage(input)];
    const ct = Buffer.from(one.ct, 'base64url');
    const { edSk, edPub } = deviceKeys(1);
    const sig = signMessage({ edSk, headerBytes: one.headerBytes, ctHash: one.ctHash });
    expect(verifyMessage({ edPub, headerBytes: one.headerBytes, ciphertext: ct, sig })).toBe(true);
    expect(verifyMessage({ edPub, headerBytes: one.headerBytes.with(0, 1), ciphertext: ct, sig })).toBe(
      false,
    );
    expect(versionKey(one.header)).toBe(versionKey(two.header));
    const digests = [one, two].map((sealed) =>
      envelopeDigest({ header: sealed.headerB64, ct: sealed.ct, sig }),
    );
    expect(digests[0]).not.toBe(digests[1]);
    expect([isCtShape('A'.repeat(22)), isCtShape('A'.repeat(8483)), isCtShape('A'.repeat(8483), 2)]).toEqual([
      false,
      false,
      true,
    ]);
  });
});

const tampered = { ...anaPin, tampered: { reason: 'fork', at: 1 } as const };
const pendingChange = { fromAikPub: bob, linked: true, wasVerified: false, at: 1 };
const withPeer = (peer: RosterPin | null, changes: Partial<SecretOpenContext> = {}) =>
  atBob({ pins: { own: bobPin, peer }, ...changes });
const otherKey: SecretOpenContext['unwrap'] = async () => seedOf(77);
const swap = (text: string, at: number) =>
  text.slice(0, at) + (text[at] === 'A' ? 'B' : 'A') + text.slice(at + 1);
const sealedToBob = delivered();

test.each<[string, SecretEnvelope, SecretOpenContext]>([
  ['bad-header', { ...sealedToBob, header: `${sealedToBob.header}=` }, atBob()],
  ['wrong-thread', sealedToBob, atBob({ peerId: 'cid' })],
  ['stale', sealedToBob, { ...atBob({ pins: { own: null, peer: bobPin } }), myUserId: 'ana', peerId: 'bob' }],
  ['stale', sealedToBob, withPeer(null)],
  ['unknown-device', sealedToBob, withPeer(null, { fetched: true })],
  // From before this device started fresh: it is for no key that this device has ever known.
  ['not-for-device', sealedToBob, atBob({ pins: { own: bobPin, peer: null }, fetched: true }, 4)],
  [
    'unknown-device',
    sealedToBob,
    atBob({ pins: { own: bobPin, peer: null }, fetched: true, hk: bobHk(false) }, 4),
  ],
  [
    'unknown-device',
    delivered({ from: { ...input.from, sdId: deviceV2(3).sdId } }),
    atBob({ fetched: true }, 4),
  ],
  // The message is older than this device's first sight of the friend's current identity.
  [
    'earlier',
    sealedToBob,
    withPeer({ ...bobPin, seenAt: input.sentAt + 1 }, { fetched: true, rowIsNew: true }),
  ],
  [
    'unknown-device',
    sealedToBob,
    withPeer({ ...bobPin, seenAt: input.sentAt - 1 }, { fetched: true, rowIsNew: true }),
  ],
  ['earlier', sealedToBob, withPeer({ ...bobPin, seenAt: input.sentAt + 1, pendingChange })],
  ['stale', sealedToBob, withPeer({ ...bobPin, seenAt: input.sentAt + 1 })],
  ['stale', sealedToBob, withPeer(pinned([startV2]))],
  ['unknown-device', delivered({ from: { ...input.from, sdId: deviceV2(3).sdId } }), atBob()],
  ['untrusted', sealedToBob, withPeer(tampered)],
  ['pending', sealedToBob, withPeer({ ...anaPin, pendingChange })],
  ['earlier', sealedToBob, withPeer({ ...bobPin, heldAiks: [{ aikPub: ana, epoch: 0, rosterHash: '' }] })],
  ['bad-ct', { ...sealedToBob, ct: 'A'.repeat(22), sig: '' }, atBob()],
  ['bad-sig', { ...sealedToBob, ct: swap(sealedToBob.ct, 3) }, atBob()],
  ['bad-sig', delivered({}, 3, 2), atBob()],
  ['bad-commit', sealedToBob, atBob({ unwrap: otherKey, hk: bobHk(true) })],
  [
    'bad-payload',
    delivered({ payload: { ...input.payload, replyTo: { fromUserId: 'cid', uuid } } }),
    atBob(),
  ],
])('a message is refused with "%s"', async (reason, envelope, context) => {
  const result = await openMessage(envelope, context);
  expect(result).toMatchObject({ ok: false, reason });
  expect('header' in result).toBe(reason !== 'bad-header');
});

describe('a message that opens with a warning', () => {
  const warnings = async (envelope: SecretEnvelope, context: SecretOpenContext) => {
    const opened = await openMessage(envelope, context);
    return opened.ok ? opened.warnings : opened.reason;
  };
  const { heads: _heads, ...inV1 } = input;
  const asV1 = (changes: Partial<SealMessageInput> = {}) =>
    delivered({ ...inV1, heads: undefined, ...changes });
  const gone = pinned(
    chainOf(
      startV2,
      { devices: [deviceV2(1), deviceV2(2, 2, 2)], recovery: recoveryOf(120, 2) },
      { devices: [deviceV2(2, 2, 2)], hk: { hkPub: xPubOf(102), hkEpoch: 3 } },
    ),
  );
  const left = heldRosterOf(anaPin, new Set([deviceV2(1).sdId]), true);
  const later = withPeer({ ...bobPin, heldRosters: [left] });

  test.each<[string[], string, SecretEnvelope, SecretOpenContext]>([
    [[], 'ten minutes away', sealedToBob, atBob({ rowAt: input.sentAt + 600_000 })],
    [['skew'], 'more than that', sealedToBob, atBob({ rowAt: input.sentAt + 600_001 })],
    [['downgrade'], 'an old format between new devices', asV1(), atBob()],
    [['removed-device', 'split-view'], 'a removed device and another list', sealedToBob, withPeer(gone)],
    [['removed-device'], 'a device that the next identity kept and a later one did not', sealedToBob, later],
    [
      ['audience'],
      'a key that the account never had',
      asV1({ to: { ...input.to, aikPub: identities[2]! } }),
      atBob(),
    ],
    [
      ['audience'],
      'a stranger who got the key',
      delivered({ audience: [1, 3, 9].map((n) => deviceV2(n)) }),
      atBob(),
    ],
  ])('says %j for %s', async (expected, _what, envelope, context) => {
    expect(await warnings(envelope, context)).toEqual(expected);
  });
});

test.each<[object, Partial<SealMessageInput>, Partial<SecretOpenContext>]>([
  [{ alerts: [], taintPeer: true }, { heads: { from: hash, to: bobPin.rosterHash } }, {}],
  [{ alerts: ['shown-other-list'] }, { heads: { from: anaPin.rosterHash, to: hash } }, {}],
  [{ alerts: [], ownFetch: true }, { to: { ...input.to, epoch: 5 } }, {}],
  [{ alerts: ['shown-other-list'] }, { to: { ...input.to, epoch: 5 } }, { ownFetched: true }],
  [{ alerts: [], ownFetch: true }, { to: { ...input.to, aikPub: identities[2]! } }, {}],
  [{ alerts: ['unknown-own-aik'] }, { to: { ...input.to, aikPub: identities[2]! } }, { ownFetched: true }],
])('differing rosters are reported: %j', async (audit, changes, context) => {
  const opened = await openMessage(delivered(changes), atBob(context));
  expect('audit' in opened && opened.audit).toEqual(audit);
});

const atAna = (peer = bobPin): SecretOpenContext => ({
  ...atBob({ pins: { own: anaPin, peer } }, 1),
  myUserId: 'ana',
  peerId: 'bob',
});

test('own messages to an identity that the friend had before this device knew the friend bear no warning', async () => {
  const toEarlier = delivered({ heads: undefined, to: { ...input.to, aikPub: identities[2]! } }, 1);
  const warnings = async (pinnedAt: number) => {
    const rowAt = input.sentAt - 2;
    const opened = await openMessage(toEarlier, { ...atAna({ ...bobPin, pinnedAt }), rowAt });
    return opened.ok && opened.warnings;
  };
  expect(await warnings(input.sentAt)).toEqual([]);
  expect(await warnings(input.sentAt - 1)).toEqual(['audience']);
});

test('own messages show when the server listed other devices for either account', async () => {
  const opened = await openMessage(delivered({ heads: { from: hash, to: hash } }, 1), atAna());
  expect(opened).toMatchObject({
    ok: true,
    warnings: ['split-view'],
    audit: { alerts: ['own-head-differs', 'peer-devices-differ'] },
  });
});

test('a device is vouched for as long as a roster listed it', () => {
  const device = deviceV2(1);
  const heldDevice = { sdId: device.sdId, edPub: device.edPub, addedEpoch: 2, removedEpoch: 4 };
  const held = {
    aikPub: ana,
    finalEpoch: 5,
    finalHash: hash,
    truncated: false,
    closedByLink: false,
    hkIdsTruncated: false,
    devices: [heldDevice],
    hkIds: [],
  };
  const pin = { ...bobPin, heldRosters: [held] };
  const standings = [1, 2, 3, 4, 6].map((epoch) => deviceAt(pin, ana, epoch, device.sdId).kind);
  expect(standings).toEqual(['not-listed', 'listed', 'listed', 'not-listed', 'earlier']);
  expect(deviceAt(pin, ana, 2, device.sdId)).toMatchObject({
    held: { removed: true },
    device: { label: '' },
  });
  const forgetful = { ...bobPin, heldRosters: [{ ...held, truncated: true, closedByLink: true }] };
  expect(deviceAt(forgetful, ana, 2, deviceV2(2).sdId).kind).toBe('forgotten');
  expect(deviceAt(forgetful, ana, 6, device.sdId).kind).toBe('not-listed');
  const v1Pin = pinOf(openAnyRoster(signRoster(startV1, seedFor(ana))), 'ana', 1);
  expect(deviceAt(v1Pin, ana, 1, device.sdId).kind).toBe('listed');
  const removed = Array.from({ length: 64 }, () => ({ ...device, removedEpoch: 1 }));
  expect(deviceAt({ ...v1Pin, removed }, ana, 1, deviceV2(2).sdId).kind).toBe('forgotten');
});
