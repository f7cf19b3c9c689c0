import { describe, expect, test } from 'vitest';
import { b64u, bytesEqual, concat, lp, u32be, u64be } from '../bytes';
import { aik, aikPub, deviceKeys, deviceV1, otherAik, otherAikPub, startV1 } from '../doubles/accounts';
import { damaged } from '../doubles/damage';
import { SecretError } from '../errors';
import { signCtx } from '../keys';
import { SECRET_ROSTER_B64_MAX, SECRET_ROSTER_MAX_BYTES } from '../limits';
import type { RosterDevice, SecretRoster } from './rosterTypes';
import {
  checkChainStart,
  checkSuccessor,
  decodeRoster,
  encodeRoster,
  openSignedRoster,
  rosterHash,
  signRoster,
} from './rosterV1';

const prevHash = rosterHash(encodeRoster(startV1));
const second: SecretRoster = { ...startV1, epoch: 2, prevHash, devices: [1, 2, 3].map((n) => deviceV1(n)) };

test('the bytes stand as the format lays them out', () => {
  const { edPub, xPub } = deviceKeys(1);
  const { sdId } = deviceV1(1);
  const expected = concat(
    Uint8Array.of(1),
    lp('ana'),
    Buffer.from(aikPub, 'base64url'),
    u32be(1),
    new Uint8Array(32),
    Uint8Array.of(1),
    Buffer.from(sdId, 'base64url'),
    xPub,
    edPub,
    lp('Device 1'),
    Uint8Array.of(2),
    u64be(1_700_000_000_001),
    u32be(1),
  );
  expect(encodeRoster(startV1)).toEqual(expected);
});

test('devices in any order make the same bytes, and only the sorted bytes are read', () => {
  const bytes = encodeRoster(second);
  expect(encodeRoster({ ...second, devices: second.devices.toReversed() })).toEqual(bytes);
  expect(encodeRoster(decodeRoster(bytes))).toEqual(bytes);
  const entryBytes = 95 + 'Device 1'.length;
  const header = bytes.subarray(0, bytes.length - 3 * entryBytes);
  const entries = bytes.subarray(header.length);
  const rotated = concat(header, entries.subarray(entryBytes), entries.subarray(0, entryBytes));
  expect(() => decodeRoster(rotated)).toThrow('not canonical');
});

test('the longest roster fits its limit exactly', () => {
  const devices = Array.from({ length: 16 }, (_, n) => ({ ...deviceV1(n + 1), label: '😀'.repeat(40) }));
  const bytes = encodeRoster({ ...startV1, userId: 'u'.repeat(128), devices });
  expect([bytes.length, b64u(bytes).length]).toEqual([SECRET_ROSTER_MAX_BYTES, SECRET_ROSTER_B64_MAX]);
  expect(decodeRoster(bytes).devices).toHaveLength(16);
});

const device = (changes: Partial<RosterDevice>): Partial<SecretRoster> => ({
  devices: [{ ...deviceV1(1), ...changes }],
});

test.each<[string, Partial<SecretRoster>]>([
  ['userId', { userId: '' }],
  ['aikPub not acceptable', { aikPub: b64u(new Uint8Array(32)) }],
  ['aikPub is not exactly 32 bytes', { aikPub: 'AAAA' }],
  ['epoch', { epoch: 0 }],
  ['prevHash vs epoch', { epoch: 2 }],
  ['prevHash vs epoch', { prevHash }],
  ['device count', { devices: Array.from({ length: 17 }, (_, n) => deviceV1(n + 1)) }],
  ['xPub not acceptable', device({ xPub: b64u(new Uint8Array(32).fill(255)) })],
  ['edPub not acceptable', device({ edPub: b64u(new Uint8Array(32).fill(255)) })],
  ['sdId does not match edPub', device({ sdId: deviceV1(2).sdId })],
  ['label', device({ label: ' ' })],
  ['addedEpoch', device({ addedEpoch: 2 })],
  ['duplicate sdId', { devices: [deviceV1(1), deviceV1(1)] }],
  ['duplicate xPub', { devices: [deviceV1(1), { ...deviceV1(2), xPub: deviceV1(1).xPub }] }],
  ['platform', device({ platform: 'ios' as 'android' })],
  ['u64', device({ addedAt: -1 })],
])('a roster is refused with "%s"', (message, changes) => {
  expect(() => encodeRoster({ ...startV1, ...changes })).toThrow(new RegExp(`^${message}$`));
});

test('damaged bytes give a roster error or another roster, never a second spelling', () => {
  for (const bytes of damaged(encodeRoster(second), 2000)) {
    try {
      expect(bytesEqual(encodeRoster(decodeRoster(bytes)), bytes)).toBe(true);
    } catch (error) {
      expect(error).toBeInstanceOf(SecretError);
    }
  }
});

describe('a signed roster', () => {
  const signed = signRoster(startV1, aik);

  test('opens with its signature', () => {
    expect(openSignedRoster(signed, 'ana')).toEqual({
      version: 1,
      roster: startV1,
      bytes: encodeRoster(startV1),
      hash: prevHash,
    });
    expect(() => signRoster(startV1, otherAik)).toThrow('AIK does not match the roster');
  });

  const unlabelled = b64u(signCtx(aik, '', encodeRoster(startV1)));
  test.each([
    ['roster shape', undefined],
    ['roster shape', { ...signed, roster: 'A'.repeat(SECRET_ROSTER_B64_MAX + 1) }],
    ['roster not base64url', { ...signed, roster: `${signed.roster}=` }],
    ['sig is not a string', { roster: signed.roster }],
    ['roster signature', { ...signed, sig: unlabelled }],
    ['roster signature', { ...signed, roster: signRoster({ ...startV1, userId: 'bob' }, aik).roster }],
  ])('is refused with "%s"', (message, value) => {
    expect(() => openSignedRoster(value as typeof signed)).toThrow(message);
  });

  test('of another account is refused before its signature is looked at', () => {
    expect(() => openSignedRoster({ ...signed, sig: signed.sig.replace(/^./, 'z') }, 'bob')).toThrow(
      'roster names another account',
    );
  });
});

describe('the chain', () => {
  const head = { aikPub, epoch: 1, hash: prevHash, devices: startV1.devices };
  const gone = new Set([deviceV1(9).sdId]);
  const next: SecretRoster = { ...startV1, epoch: 2, prevHash, devices: [deviceV1(1), deviceV1(2, 2)] };

  test('starts with its minting device', () => {
    checkChainStart(startV1);
    expect(() => checkChainStart(next)).toThrow('a chain starts at epoch 1');
    expect(() => checkChainStart({ ...startV1, devices: [] })).toThrow('exactly its minting device');
  });

  test('tells who came and who went', () => {
    expect(checkSuccessor(head, next, gone)).toEqual({ added: [deviceV1(2, 2)], removed: [] });
    expect(checkSuccessor(head, { ...next, devices: [] }, gone)).toEqual({
      added: [],
      removed: startV1.devices,
    });
  });

  test.each<[string, Partial<SecretRoster>, Partial<typeof head>?]>([
    ['AIK changed without a reset', { aikPub: otherAikPub }],
    ['an empty roster is final', {}, { devices: [] }],
    ['epoch is not head + 1', { epoch: 3 }],
    ['prevHash does not link', { prevHash: aikPub }],
    ['a kept device changed', { devices: [{ ...deviceV1(1), label: 'Renamed' }] }],
    ['new device addedEpoch', { devices: [deviceV1(1), deviceV1(2, 1)] }],
    ['a removed device came back', { devices: [deviceV1(1), deviceV1(9, 2)] }],
  ])('refuses a successor with "%s"', (message, changes, headChanges) => {
    expect(() => checkSuccessor({ ...head, ...headChanges }, { ...next, ...changes }, gone)).toThrow(
      expect.objectContaining({ kind: 'bad-chain', message }),
    );
  });
});
