import { describe, expect, test } from 'vitest';
import {
  b64u,
  canonicalB64,
  compareBytes,
  decodeB64,
  fromB64,
  isCanonicalB64,
  lp,
  Reader,
  u32be,
  u64be,
  utf8,
  utf8Strict,
} from './bytes';

const hex = (text: string) => new Uint8Array(Buffer.from(text.replaceAll(' ', ''), 'hex'));
const random = (length: number) => crypto.getRandomValues(new Uint8Array(length));

describe('base64url', () => {
  test('agrees with the platform for every length and gives the bytes back', () => {
    for (let length = 0; length < 70; length++) {
      const bytes = random(length);
      const text = b64u(bytes);
      expect(text).toBe(Buffer.from(bytes).toString('base64url'));
      expect(decodeB64(text)).toEqual(bytes);
      expect(isCanonicalB64(text)).toBe(true);
    }
  });

  test.each([
    ['a spare bit', `${'A'.repeat(21)}B`],
    ['padding', `${'A'.repeat(22)}==`],
    ['the other alphabet', `${'A'.repeat(20)}+/`],
    ['an impossible length', 'A'.repeat(21)],
    ['a wide character', `${'A'.repeat(21)}Ł`],
    ['another length', 'A'.repeat(23)],
    ['no text', 7],
  ])('refuses %s', (_what, text) => {
    expect(() => fromB64(text, 16, 'sdId')).toThrow(/^sdId is not /);
    expect(canonicalB64(text, 16)).toBeNull();
  });
});

describe('UTF-8', () => {
  test('encodes as the platform does, lone surrogates included, and reads sound text back', () => {
    for (const text of [
      '',
      'plain',
      'é€😀\u0000',
      'a\ufeffb',
      '\u07ff\u0800\uffff\u{10000}\u{10ffff}',
      '😀'.repeat(9000),
    ]) {
      expect(utf8(text)).toEqual(new TextEncoder().encode(text));
      expect(utf8Strict(utf8(text))).toBe(text);
    }
    expect(utf8('a\ud800b\udc00')).toEqual(new TextEncoder().encode('a\ud800b\udc00'));
  });

  test('accepts exactly what the platform decodes and encodes back to the same bytes', () => {
    const cases = [
      'c080',
      'eda080',
      'f4908080',
      'e282',
      '80',
      'efbbbf41',
      'f08080af',
      'ff',
      'c3a9',
      'efbfbd',
      'f0',
    ].map(hex);
    // Drawn from few distinct bytes, so that valid UTF-8 sequences come up as well.
    const pool = hex('41 80 bf a0 9f 90 8f c2 e0 ed ef f0 f4 bb');
    for (let i = 0; i < 3000; i++) cases.push(random(1 + (i % 5)).map((byte) => pool[byte % pool.length]!));
    for (const bytes of cases) {
      const text = new TextDecoder().decode(bytes);
      const sound = Buffer.from(new TextEncoder().encode(text)).equals(bytes);
      if (sound) expect(utf8Strict(bytes)).toBe(text);
      else
        expect(() => utf8Strict(bytes, 'bad-seal')).toThrow(
          expect.objectContaining({ kind: 'bad-seal', message: 'not UTF-8' }),
        );
    }
  });

  test('a length-prefixed text holds at most 65535 bytes', () => {
    expect(lp('é')).toEqual(hex('0002c3a9'));
    expect(lp('a'.repeat(65535)).length).toBe(65537);
    expect(() => lp('a'.repeat(65536))).toThrow('id too long');
  });
});

test('integers are big-endian and refuse what they cannot hold', () => {
  expect(u32be(0xffffffff)).toEqual(hex('ffffffff'));
  expect(u64be(2 ** 53 - 1)).toEqual(hex('001fffffffffffff'));
  expect(new Reader(u64be(2 ** 53 - 1)).u64()).toBe(2 ** 53 - 1);
  expect(new Reader(hex('fedcba98')).u32()).toBe(0xfedcba98);
  for (const value of [-1, 1.5, 2 ** 32, Number.NaN, '1'])
    expect(() => u32be(value as number)).toThrow('u32');
  expect(() => u64be(2 ** 53)).toThrow('u64');
  expect(() => new Reader(hex('0020000000000000')).u64()).toThrow('u64 out of range');
});

test('a reader never reads past the end, and refuses trailing bytes', () => {
  const reader = new Reader(hex('0102 03'), 'bad-provision');
  expect(() => reader.u32()).toThrow(
    expect.objectContaining({ kind: 'bad-provision', message: 'truncated' }),
  );
  expect(reader.u16()).toBe(0x102);
  expect(() => reader.end()).toThrow('trailing bytes');
  reader.u8();
  reader.end();
});

test('bytes are ordered by the first difference, then the shorter first', () => {
  const sorted = ['', '00', '0001', '01', '7f', 'ff', 'ff00'].map(hex);
  expect([...sorted].reverse().sort(compareBytes)).toEqual(sorted);
});
