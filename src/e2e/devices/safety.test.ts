import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { aikPub, otherAikPub } from '../doubles/accounts';
import {
  deviceFingerprint,
  safetyNumber,
  safetyQr,
  safetyQrMatches,
  safetyScanQr,
  safetyScanQrMatches,
} from './safety';

const ana = { userId: 'ab', aikPub };
const bob = { userId: 'abc', aikPub: otherAikPub };
const lp = (text: string) => Buffer.concat([Buffer.from([0, text.length]), Buffer.from(text)]);

function digest({ userId, aikPub: pub }: typeof ana): Buffer {
  const key = Buffer.from(pub, 'base64url');
  const hash = (...parts: Buffer[]) => createHash('sha512').update(Buffer.concat(parts)).digest();
  let h = hash(lp('pq-safety-v3'), lp(userId), key);
  for (let i = 0; i < 5200; i++) h = hash(h, key);
  return h.subarray(0, 30);
}

const digits = (bytes: Buffer, block: number) =>
  (BigInt(`0x${bytes.subarray(block * 5, block * 5 + 5).toString('hex')}`) % 100000n)
    .toString()
    .padStart(5, '0');

test('both people see the same number, made of both digests in turn', () => {
  const [first, second] = [digest(ana), digest(bob)];
  const expected = [0, 1, 2, 3, 4, 5].flatMap((block) => [digits(first, block), digits(second, block)]);
  expect(safetyNumber(ana, bob)).toEqual(expected);
  expect(safetyNumber(bob, ana)).toEqual(expected);
  expect(safetyQr(bob, ana)).toBe(
    `rozerivu-safety:3:${Buffer.concat([first, second]).toString('base64url')}`,
  );
});

test('a safety code matches for the person it is shown to, never for the one who shows it', () => {
  const shown = safetyScanQr(ana, bob);
  expect(shown).toMatch(/^rozerivu-safety:4:ab:/);
  expect(safetyScanQrMatches(shown, bob, ana)).toBe(true);
  expect(safetyScanQrMatches(shown, ana, bob)).toBe(false);
  expect(safetyQrMatches(safetyQr(ana, bob), bob, ana)).toBe(true);
  expect(safetyQrMatches(null, ana, ana)).toBe(false);
});

test('a safety number needs two different, valid parties', () => {
  expect(() => safetyNumber(ana, { ...bob, userId: 'ab' })).toThrow('safety number parties');
  expect(() => safetyNumber(ana, { ...bob, userId: '' })).toThrow('safety number party');
  expect(() => safetyNumber(ana, { ...bob, aikPub: `${aikPub}=` })).toThrow('aikPub');
});

test('a device has a fingerprint of four groups', () => {
  const hash = createHash('sha256')
    .update(Buffer.concat([lp('pq-fpr-v1'), Buffer.from(aikPub, 'base64url')]))
    .digest();
  expect(deviceFingerprint(aikPub)).toEqual([0, 1, 2, 3].map((block) => digits(hash, block)));
});
