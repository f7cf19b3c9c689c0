import { describe, expect, test } from 'vitest';
import { b64u } from '../bytes';
import { damaged } from '../doubles/damage';
import { WrapError } from '../errors';
import {
  cmkKcv,
  cmkMatchesKcv,
  cmkWrapForDevice,
  generateCmk,
  isCmkWrapShape,
  openCmkWrap,
  openContentKey,
  sealContentKey,
} from './channelKeys';
import { type ContentKey, parseKeyEnvelope, serializeKeyEnvelope } from './contentKey';
import { mediaKeyNoticeText } from './keyNotices';
import {
  generateDeviceKeyPair,
  openWrap,
  openWrapToEnvelope,
  parseDevicePub,
  rewrap,
  wrapForDevice,
} from './mediaWrap';
import { type MediaSendTarget, mintEpochWraps, sendKeysFor } from './sendKeys';

const contentKey: ContentKey = { key: new Uint8Array(32).fill(7), chunkSize: 1 << 20 };
const keyEnvelope = serializeKeyEnvelope(contentKey);
const phone = generateDeviceKeyPair();
const laptop = generateDeviceKeyPair();
const wrapError = (kind: string, message: string) =>
  expect.objectContaining({ name: 'WrapError', kind, message });

test('a key envelope reads back to its key and chunk size, and nothing else reads', () => {
  expect(parseKeyEnvelope(keyEnvelope)).toEqual(contentKey);
  for (const text of [
    '',
    `${keyEnvelope}A`,
    keyEnvelope.slice(1),
    `B${keyEnvelope.slice(1)}`,
    `${keyEnvelope}=`,
  ]) {
    expect(() => parseKeyEnvelope(text)).toThrow('not a key envelope');
  }
  expect(() => serializeKeyEnvelope({ ...contentKey, chunkSize: 0 })).toThrow('not a content key');
});

describe('a media key wrap', () => {
  const wrap = wrapForDevice(contentKey, 'm1', 'k1', phone.publicKey);

  test('opens for its item, device key and secret alone', () => {
    expect(wrap).toHaveLength(130);
    expect(openWrap(wrap, 'm1', 'k1', phone.secretKey)).toEqual(contentKey);
    expect(openWrapToEnvelope(wrap, 'm1', 'k1', phone.secretKey)).toBe(keyEnvelope);
    const failed = wrapError('bad-wrap', 'wrap failed authentication');
    expect(() => openWrap(wrap, 'm2', 'k1', phone.secretKey)).toThrow(failed);
    expect(() => openWrap(wrap, 'm1', 'k2', phone.secretKey)).toThrow(failed);
    expect(() => openWrap(wrap, 'm1', 'k1', laptop.secretKey)).toThrow(failed);
    for (const bytes of damaged(Buffer.from(wrap, 'base64url'), 100)) {
      if (b64u(bytes) === wrap) continue;
      expect(() => openWrap(b64u(bytes), 'm1', 'k1', phone.secretKey)).toThrow(WrapError);
    }
  });

  test('is handed on to another device', () => {
    const next = rewrap(wrap, 'm1', 'k1', phone.secretKey, 'k2', laptop.publicKey);
    expect(openWrap(next, 'm1', 'k2', laptop.secretKey)).toEqual(contentKey);
  });

  test('is not made for bad ids, keys or devices', () => {
    const seal = (changes: { mediaId?: string; keyId?: string; key?: ContentKey; pub?: Uint8Array }) => () =>
      wrapForDevice(
        changes.key ?? contentKey,
        changes.mediaId ?? 'm',
        changes.keyId ?? 'k',
        changes.pub ?? phone.publicKey,
      );
    expect(seal({ mediaId: 'm'.repeat(129) })).toThrow('mediaId must be a 1..128-char string');
    expect(seal({ keyId: '' })).toThrow('keyId must be a 1..128-char string');
    expect(seal({ key: { ...contentKey, key: new Uint8Array(31) } })).toThrow('not a v1 content key');
    expect(seal({ pub: new Uint8Array(32) })).toThrow(wrapError('bad-pub', 'unacceptable device public key'));
    expect(['A'.repeat(43), 'A'.repeat(44), 7].map(parseDevicePub)).toEqual([null, null, null]);
  });
});

describe('a channel media key', () => {
  const cmk = generateCmk();

  test('has a check value for each epoch', () => {
    const kcv = cmkKcv(cmk, 'c', 0);
    expect(cmkMatchesKcv(cmk, 'c', 0, kcv)).toBe(true);
    expect(cmkMatchesKcv(cmk, 'c', 1, kcv)).toBe(false);
    expect(cmkMatchesKcv(cmk.subarray(1), 'c', 0, 'short')).toBe(false);
    expect(() => cmkMatchesKcv(cmk.subarray(1), 'c', 0, kcv)).toThrow('not a channel media key');
    for (const epoch of [-1, 1.5, 2 ** 53, '1']) {
      expect(() => cmkKcv(cmk, 'c', epoch as number)).toThrow('epoch must be a non-negative integer');
    }
  });

  test('reaches a device in a wrap and seals content keys, each bound to its place', () => {
    const wrap = cmkWrapForDevice(cmk, 'c', 3, 'k1', phone.publicKey);
    expect(openCmkWrap(wrap, 'c', 3, 'k1', phone.secretKey)).toEqual(cmk);
    expect(() => openCmkWrap(wrap, 'c', 4, 'k1', phone.secretKey)).toThrow('wrap failed authentication');
    expect(isCmkWrapShape(`B${wrap.slice(1)}`)).toBe(false);

    const seal = sealContentKey(contentKey, cmk, 'c', 3, 'm1');
    expect(openContentKey(seal, cmk, 'c', 3, 'm1')).toEqual(contentKey);
    for (const [channel, epoch, media] of [
      ['d', 3, 'm1'],
      ['c', 4, 'm1'],
      ['c', 3, 'm2'],
      ['c', -1, 'm1'],
    ] as const) {
      expect(() => openContentKey(seal, cmk, channel, epoch, media)).toThrow('seal failed authentication');
    }
    expect(() => openContentKey(wrap, cmk, 'c', 3, 'm1')).toThrow('not a content key seal');
  });
});

describe('the media keys of a message', () => {
  const media = ['m1', 'm2'].map((mediaId) => ({ mediaId, keyEnvelope }));
  const devices = [phone, laptop].map(({ publicKey }, i) => ({ keyId: `k${i}`, pub: b64u(publicKey) }));
  const broken = [...devices, { keyId: 'k9', pub: 'A'.repeat(43) }];
  const epochKey = { channelId: 'c', epoch: 2, cmk: generateCmk() };

  test.each<[string, MediaSendTarget, string | null]>([
    ['to an epoch whose key is held', { epoch: { channelId: 'c', epoch: 2 } }, 'mediaSeals'],
    ['to another epoch', { epoch: { channelId: 'c', epoch: 3 }, tier: 'legacy' }, null],
    ['to devices', { devices, legacy: false, tier: '30d' }, 'mediaWraps'],
    ['to a broken device among others', { devices: broken, legacy: false, tier: '30d' }, 'mediaWraps'],
    ['to nothing but a broken device', { devices: broken.slice(2), legacy: false, tier: '30d' }, null],
    [
      'to a broken device, in the legacy tier',
      { devices: broken.slice(2), legacy: false, tier: 'legacy' },
      'mediaKeys',
    ],
    ['where wraps are not asked for', { devices }, 'mediaKeys'],
    ['to nobody, strictly', { legacy: false, tier: '30d' }, null],
  ])('%s', async (_what, target, member) => {
    const keys = await sendKeysFor(target, media, epochKey);
    expect(keys && Object.keys(keys)).toEqual(member && [member]);
    expect(await sendKeysFor(target, [], null)).toEqual({});
  });

  test('open on each device, and are ordered by media item', async () => {
    const { mediaWraps: wraps = [] } = (await sendKeysFor({ legacy: false, devices }, media))!;
    expect(wraps.map(({ mediaId, keyId }) => mediaId + keyId)).toEqual(['m1k0', 'm1k1', 'm2k0', 'm2k1']);
    for (const { mediaId, keyId, wrap } of wraps) {
      const { secretKey } = keyId === 'k0' ? phone : laptop;
      expect(openWrap(wrap, mediaId, keyId, secretKey)).toEqual(contentKey);
    }
  });

  test('of a new epoch skip devices whose key is unusable', () => {
    expect(mintEpochWraps(epochKey, broken).map(({ keyId }) => keyId)).toEqual(['k0', 'k1']);
  });
});

test.each([
  [{ label: ' Work tablet ', platform: 'android' }, 'Work tablet (Android) just signed in'],
  [{ label: 'Firefox on Linux', platform: 'android' }, 'Firefox on Linux just signed in'],
  [{ label: '  ', platform: 'desktop' }, 'A new desktop app just signed in'],
  [{ platform: 'toaster' }, 'A new device just signed in'],
])('a new media key is announced: %j', (facts, start) => {
  expect(mediaKeyNoticeText({ kind: 'added', ...facts })).toContain(start);
});
