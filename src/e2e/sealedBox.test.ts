import { expect, test } from 'vitest';
import { x25519Public } from '../platform/crypto/curves';
import { utf8 } from './bytes';
import { openBound, sealBound } from './sealedBoxLp';

const format = { version: 9, infoLabel: 'pq-test-info', aadLabel: 'pq-test-aad' };
const secretKey = new Uint8Array(32).fill(3);
const plain = utf8('a secret');

test('a bound box opens under its own bind, format and key alone, and not once a bit has changed', () => {
  const bind = utf8('message 1');
  const box = sealBound(format, { bind, recipientPub: x25519Public(secretKey), plain });
  expect(openBound(format, { bind, box, secretKey })).toEqual(plain);
  expect(openBound(format, { bind: utf8('message 2'), box, secretKey })).toBeNull();
  expect(openBound({ ...format, aadLabel: 'pq-other' }, { bind, box, secretKey })).toBeNull();
  expect(openBound(format, { bind, box, secretKey: new Uint8Array(32).fill(4) })).toBeNull();
  expect(openBound(format, { bind, box, secretKey: secretKey.subarray(1) })).toBeNull();
  // X25519 ignores the top bit of the one-time key, yet a changed one must not open: a box has one encoding.
  for (let i = 0; i < box.length; i++) {
    expect(openBound(format, { bind, box: box.with(i, box[i]! ^ 0x80), secretKey }), `byte ${i}`).toBeNull();
    expect(openBound(format, { bind, box: box.subarray(0, i), secretKey })).toBeNull();
  }
  expect(() => sealBound(format, { bind, recipientPub: new Uint8Array(32), plain })).toThrow(
    'seal recipient key',
  );
});
