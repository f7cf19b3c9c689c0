import { ed25519 } from '@noble/curves/ed25519.js';
import { describe, expect, test } from 'vitest';
import {
  aikPubOf,
  generateSecretDeviceKeys,
  isAcceptableDevicePub,
  isAcceptableSigningPub,
  isCanonicalX25519Pub,
  signCtx,
  verifyCtx,
} from './keys';

const hex = (text: string) => new Uint8Array(Buffer.from(text, 'hex'));
const topBitSet = (key: Uint8Array) => key.with(31, key[31]! | 0x80);

const LOW_ORDER = [
  '00'.repeat(32),
  `01${'00'.repeat(31)}`,
  'e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800',
  '5f9c95bca3508c24b1d0b1559c83ef5b04445cc4581c8e86d8224eddd09f1157',
  `ec${'ff'.repeat(30)}7f`,
  `ed${'ff'.repeat(30)}7f`,
  `ee${'ff'.repeat(30)}7f`,
].map(hex);

test('X25519 keys of low order are refused in every encoding, and secret formats take canonical keys only', () => {
  for (const key of LOW_ORDER) {
    expect([isAcceptableDevicePub(key), isAcceptableDevicePub(topBitSet(key))]).toEqual([false, false]);
  }
  const base = hex(`09${'00'.repeat(31)}`);
  const unreduced = hex(`ef${'ff'.repeat(30)}7f`);
  expect([base, topBitSet(base), unreduced].map(isAcceptableDevicePub)).toEqual([true, true, true]);
  expect([base, topBitSet(base), unreduced].map(isCanonicalX25519Pub)).toEqual([true, false, false]);
  expect(isAcceptableDevicePub(base.subarray(1))).toBe(false);
});

describe('Ed25519', () => {
  const good = aikPubOf(hex('07'.repeat(32)));

  test('keys of small or mixed order and non-canonical encodings are refused', () => {
    const torsion = ed25519.Point.fromHex('c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a');
    const mixed = ed25519.Point.fromBytes(good).add(torsion).toBytes();
    const looseNeutral = hex(`ee${'ff'.repeat(30)}7f`);
    const neutral = hex(`01${'00'.repeat(31)}`);
    const refused = [neutral, topBitSet(neutral), looseNeutral, torsion.toBytes(), mixed, good.subarray(1)];
    expect(refused.map(isAcceptableSigningPub)).toEqual(refused.map(() => false));
    // The second call is answered from the cache.
    expect([isAcceptableSigningPub(good), isAcceptableSigningPub(good)]).toEqual([true, true]);
    expect(isAcceptableSigningPub(mixed)).toBe(false);
  });

  test('a signature counts for its label, message and key alone', () => {
    const seed = hex('07'.repeat(32));
    const message = hex('0102');
    const sig = signCtx(seed, 'pq-a', message);
    expect(verifyCtx(good, sig, 'pq-a', message)).toBe(true);
    expect(verifyCtx(good, sig, 'pq-b', message)).toBe(false);
    expect(verifyCtx(good, sig, 'pq-a', hex('0103'))).toBe(false);
    expect(verifyCtx(aikPubOf(hex('08'.repeat(32))), sig, 'pq-a', message)).toBe(false);
    expect(verifyCtx(good, sig.subarray(1), 'pq-a', message)).toBe(false);
    expect(verifyCtx(hex(`01${'00'.repeat(31)}`), new Uint8Array(64), 'pq-a', message)).toBe(false);
  });
});

test('a device draws two unrelated keys', () => {
  const [one, other] = [generateSecretDeviceKeys(), generateSecretDeviceKeys()];
  expect(one.xSk).not.toEqual(one.edSk);
  expect(one.sdId).toHaveLength(22);
  expect(one.sdId).not.toBe(other.sdId);
});
