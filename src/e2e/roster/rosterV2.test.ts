import { describe, expect, test } from 'vitest';
import { b64u, bytesEqual } from '../bytes';
import {
  aik,
  aikPub,
  deviceV1,
  deviceV2,
  headOfV2,
  otherAik,
  otherAikPub,
  recoveryOf,
  startV1,
  startV2,
  successorOf,
  xPubOf,
} from '../doubles/accounts';
import { damaged } from '../doubles/damage';
import { SecretError } from '../errors';
import { signCtx } from '../keys';
import { SECRET_ROSTER_V2_B64_MAX, SECRET_ROSTER_V2_MAX_BYTES } from '../limits';
import type { SecretRosterV2 } from './rosterTypes';
import { CTX_ROSTER, encodeRoster, rosterHash, signRoster, ZERO_HASH_B64 } from './rosterV1';
import {
  checkChainStartV2,
  checkLinkedStart,
  checkRestoredStart,
  checkSuccessorV2,
  checkUpgradeSuccessor,
  decodeRosterV2,
  encodeRosterV2,
  hkIdOf,
  openAnyRoster,
  rosterVersionOf,
  signRosterV2,
  VIA,
} from './rosterV2';

const full = { ...startV2, devices: [deviceV2(1), deviceV2(2)], recovery: recoveryOf(120) };
const none: ReadonlySet<string> = new Set();
const chainError = (message: string) => expect.objectContaining({ kind: 'bad-chain', message });

test('a roster reads back in its one spelling, whatever the order of its devices', () => {
  const bytes = encodeRosterV2(full);
  expect(encodeRosterV2({ ...full, devices: full.devices.toReversed() })).toEqual(bytes);
  const read = decodeRosterV2(bytes);
  expect({ ...read, devices: new Set(read.devices) }).toEqual({ ...full, devices: new Set(full.devices) });
  for (const copy of damaged(bytes, 2000)) {
    try {
      expect(bytesEqual(encodeRosterV2(decodeRosterV2(copy)), copy)).toBe(true);
    } catch (error) {
      expect(error).toBeInstanceOf(SecretError);
    }
  }
});

test('the longest roster fits its limit exactly', () => {
  const devices = Array.from({ length: 16 }, (_, n) => ({ ...deviceV2(n + 1), label: '😀'.repeat(40) }));
  const bytes = encodeRosterV2({ ...full, userId: 'u'.repeat(128), devices });
  expect([bytes.length, b64u(bytes).length]).toEqual([SECRET_ROSTER_V2_MAX_BYTES, SECRET_ROSTER_V2_B64_MAX]);
});

test.each<[string, Partial<SecretRosterV2>]>([
  ['flags', { linkedStart: undefined as never }],
  ['start flags only at epoch 1', { epoch: 2, linkedStart: true }],
  ['restored without linked', { restoredStart: true }],
  ['prevHash vs epoch and flags', { linkedStart: true }],
  ['prevHash vs epoch and flags', { epoch: 2 }],
  ['prevHash vs epoch and flags', { prevHash: aikPub }],
  ['via', { devices: [deviceV1(1)] }],
  ['history entry vs n', { hk: null }],
  ['history entry vs n', { devices: [] }],
  ['hkPub not acceptable', { hk: { hkPub: ZERO_HASH_B64, hkEpoch: 1 } }],
  ['hkEpoch', { hk: { hkPub: xPubOf(101), hkEpoch: 2 } }],
  ['recAddedEpoch', { recovery: recoveryOf(120, 2) }],
  ['u64', { recovery: { ...recoveryOf(120), recAddedAt: 0.5 } }],
  ['duplicate X25519 key', { hk: { hkPub: xPubOf(1), hkEpoch: 1 } }],
  ['recAuthPub reused', { recovery: { ...recoveryOf(120), recAuthPub: aikPub } }],
  ['recAuthPub reused', { recovery: { ...recoveryOf(120), recAuthPub: deviceV1(1).edPub } }],
])('a roster is refused with "%s"', (message, changes) => {
  expect(() => encodeRosterV2({ ...startV2, ...changes })).toThrow(new RegExp(`^${message}$`));
});

test('signed rosters of both versions open under their own label alone', () => {
  const v1 = signRoster(startV1, aik);
  const v2 = signRosterV2(startV2, aik);
  expect(openAnyRoster(v1, 'ana')).toMatchObject({ version: 1, roster: startV1 });
  expect(openAnyRoster(v2, 'ana')).toMatchObject({
    version: 2,
    roster: startV2,
    hash: headOfV2(startV2).hash,
  });
  expect([v1.roster, v2.roster, '', '*'].map(rosterVersionOf)).toEqual([1, 2, 0, 0]);
  expect(() => openAnyRoster(v2, 'bob')).toThrow('roster names another account');
  const crossed = b64u(signCtx(aik, CTX_ROSTER, encodeRosterV2(startV2)));
  expect(() => openAnyRoster({ ...v2, sig: crossed })).toThrow('roster signature');
  expect(() => openAnyRoster({ roster: 'AgB', sig: v2.sig })).toThrow('roster not canonical base64url');
  expect(() => openAnyRoster({ roster: 'AwAA', sig: v2.sig })).toThrow('version');
  expect(() => signRosterV2(startV2, otherAik)).toThrow('AIK does not match the roster');
});

test('a hidden key has one id, from its bytes or its text', () => {
  expect(hkIdOf(Buffer.from(xPubOf(101), 'base64url'))).toBe(hkIdOf(xPubOf(101)));
  expect(hkIdOf(xPubOf(101))).toHaveLength(22);
});

describe('a new identity', () => {
  test.each<[string, Partial<SecretRosterV2>]>([
    ['an unlinked chain starts at epoch 1, flags 0, no prevHash', { epoch: 2 }],
    ['a chain starts with exactly its minting device, via first', { devices: [deviceV2(1, 1, VIA.scan)] }],
    ['a chain start lists HK₁', { hk: { hkPub: xPubOf(101), hkEpoch: 2 } }],
    ['recAddedEpoch at a chain start', { recovery: recoveryOf(120, 2) }],
  ])('cannot start with "%s"', (message, changes) => {
    checkChainStartV2(startV2);
    expect(() => checkChainStartV2({ ...startV2, ...changes })).toThrow(chainError(message));
  });

  const old = successorOf(full, { devices: [...full.devices, deviceV2(3, 2, VIA.scan)] });
  const linked: SecretRosterV2 = {
    ...full,
    aikPub: otherAikPub,
    linkedStart: true,
    prevHash: headOfV2(old).hash,
    devices: [deviceV2(1), deviceV2(3, 1, VIA.scan)],
    hk: { hkPub: xPubOf(102), hkEpoch: 1 },
  };

  test.each<[string, Partial<SecretRosterV2>]>([
    ['a linked start is epoch 1, flags 1', { restoredStart: true }],
    ['a linked start names its head', { prevHash: aikPub }],
    ['another account', { userId: 'bob' }],
    ['a linked start changes the AIK', { aikPub }],
    ['a linked start keeps a device', { devices: [] }],
    ['a linked start never adds a device', { devices: [deviceV2(4)] }],
    ['a carried device changed', { devices: [{ ...deviceV2(1), label: 'Renamed' }] }],
    ['a linked start lists HK at 1', { hk: null }],
    ['an HK never returns', { hk: full.hk }],
    ['a linked start never introduces a recovery entry', { recovery: recoveryOf(121) }],
  ])('cannot continue an older one with "%s"', (message, changes) => {
    const ever = new Set([hkIdOf(xPubOf(101))]);
    checkLinkedStart(linked, headOfV2(old), ever);
    expect(() => checkLinkedStart({ ...linked, ...changes }, headOfV2(old), ever)).toThrow(
      chainError(message),
    );
  });

  const emptied = successorOf(full, { devices: [], hk: null });
  const restored: SecretRosterV2 = {
    ...linked,
    restoredStart: true,
    prevHash: headOfV2(emptied).hash,
    devices: [deviceV2(5, 1, VIA.recovery)],
  };

  test.each<[string, Partial<SecretRosterV2>, SecretRosterV2?]>([
    ['a restored start is epoch 1, flags 3', { restoredStart: false }],
    ['a restored start follows an empty head only', { prevHash: headOfV2(old).hash }, old],
    ['a restored start lists exactly the restoring device', { devices: [deviceV2(5)] }],
    ['a restored start keeps the recovery entry', { recovery: null }],
    ['a restored start lists a new HK at 1', { hk: full.hk }],
  ])('cannot restore an account with "%s"', (message, changes, head = emptied) => {
    const ever = new Set([xPubOf(101)]);
    checkRestoredStart(restored, headOfV2(emptied), ever);
    expect(() => checkRestoredStart({ ...restored, ...changes }, headOfV2(head), ever)).toThrow(
      chainError(message),
    );
  });

  test('needs a recovery entry to be restored', () => {
    const bare = { ...emptied, recovery: null };
    const start = { ...restored, prevHash: headOfV2(bare).hash };
    expect(() => checkRestoredStart(start, headOfV2(bare), none)).toThrow('needs the head’s recovery entry');
  });
});

test.each<[string, Partial<SecretRosterV2>]>([
  ['flags', { linkedStart: true }],
  ['an upgrade adds or removes nobody', { devices: [] }],
  ['an upgrade carries the v1 head byte for byte, via 0', { devices: [deviceV2(1)] }],
  ['an upgrade lists HK₁ at its epoch', { hk: startV2.hk }],
  ['recAddedEpoch', { recovery: recoveryOf(120, 1) }],
])('an upgrade from version 1 is refused with "%s"', (message, changes) => {
  const hash = rosterHash(encodeRoster(startV1));
  const head = { aikPub, epoch: 1, hash, devices: startV1.devices };
  const upgrade: SecretRosterV2 = {
    ...startV2,
    epoch: 2,
    prevHash: hash,
    devices: [deviceV2(1, 1, VIA.legacy)],
    hk: { hkPub: xPubOf(101), hkEpoch: 2 },
  };
  checkUpgradeSuccessor(head, upgrade);
  expect(() => checkUpgradeSuccessor(head, { ...upgrade, ...changes })).toThrow(chainError(message));
});

describe('a successor', () => {
  const head = headOfV2(full);
  const [one, two] = full.devices as [(typeof full.devices)[0], (typeof full.devices)[0]];
  const newHk = { hkPub: xPubOf(102), hkEpoch: 2 };
  const check = (changes: Partial<SecretRosterV2>) =>
    checkSuccessorV2(
      head,
      successorOf(full, changes),
      new Set([deviceV1(9).sdId]),
      new Set([hkIdOf(xPubOf(101))]),
    );

  test.each<[string, Partial<SecretRosterV2>, object]>([
    ['nothing', {}, { added: [], removed: [], hkRotated: false, recovery: 'kept' }],
    [
      'a device that came',
      { devices: [one, two, deviceV2(3, 2, VIA.pair)] },
      { added: [deviceV2(3, 2, VIA.pair)], hkRotated: false },
    ],
    ['a device that went', { devices: [one], hk: newHk }, { removed: [two], hkRotated: true }],
    ['a new recovery entry', { recovery: recoveryOf(121, 2), hk: newHk }, { recovery: 'replaced' }],
    ['no recovery entry', { recovery: null, hk: newHk }, { recovery: 'removed' }],
    ['no device left', { devices: [], hk: null }, { removed: [one, two], hkRotated: true, recovery: 'kept' }],
  ])('reports %s', (_what, changes, change) => {
    expect(check(changes)).toMatchObject(change);
  });

  test.each<[string, Partial<SecretRosterV2>]>([
    ['AIK changed without a reset', { aikPub: otherAikPub }],
    ['flags', { linkedStart: true }],
    ['a kept device changed', { devices: [one, { ...two, via: VIA.code }] }],
    ['new device addedEpoch', { devices: [one, two, deviceV2(3, 1, VIA.scan)] }],
    ['an added device names how it was added', { devices: [one, two, deviceV2(3, 2, VIA.first)] }],
    ['a removed device came back', { devices: [one, two, deviceV2(9, 2, VIA.scan)] }],
    [
      'recPub and recAuthPub change together or not at all',
      { recovery: { ...recoveryOf(120, 2), recAddedAt: 5 } },
    ],
    ['recAddedEpoch', { recovery: recoveryOf(121, 1), hk: newHk }],
    ['an empty roster lists no HK', { devices: [] }],
    ['an empty roster keeps the recovery entry', { devices: [], hk: null, recovery: null }],
    ['history entry', { hk: null }],
    ['hkEpoch changed alone', { hk: { hkPub: xPubOf(101), hkEpoch: 2 } }],
    ['a new HK is listed at its epoch', { hk: { hkPub: xPubOf(102), hkEpoch: 1 } }],
    ['this change must rotate the HK', { devices: [one] }],
    ['this change must rotate the HK', { recovery: null }],
  ])('is refused with "%s"', (message, changes) => {
    expect(() => check(changes)).toThrow(chainError(message));
  });

  test('never brings a hidden key back, nor follows an empty roster', () => {
    const rotated = successorOf(full, { hk: newHk });
    const back = successorOf(rotated, { hk: { hkPub: xPubOf(101), hkEpoch: 3 } });
    expect(() => checkSuccessorV2(headOfV2(rotated), back, none, new Set([xPubOf(101)]))).toThrow(
      chainError('an HK never returns'),
    );
    const empty = successorOf(full, { devices: [], hk: null });
    expect(() => checkSuccessorV2(headOfV2(empty), successorOf(empty), none, none)).toThrow(
      chainError('an empty roster is final'),
    );
  });
});
