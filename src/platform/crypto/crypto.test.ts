import { expect, test } from 'vitest';
import * as aesGcm from './aesGcm';
import * as crypto from './crypto';
import * as curves from './curves';

const c = { ...crypto, ...aesGcm, ...curves };

const hex = (text: string) => Uint8Array.from(Buffer.from(text.replace(/\s/g, ''), 'hex'));
const text = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
const utf8 = (value: string) => new TextEncoder().encode(value);
const none = new Uint8Array();

test('X25519 agrees with RFC 7748, section 6.1, and refuses a point of small order', () => {
  const bob = hex('5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb');
  const alicePublic = hex('8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a');
  expect(text(c.x25519Public(bob))).toBe('de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f');
  expect(text(c.x25519Shared(bob, alicePublic))).toBe(
    '4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742',
  );
  expect(() => c.x25519Shared(bob, new Uint8Array(32))).toThrow();
});

test('Ed25519 agrees with RFC 8032, section 7.1, test 2, and is strict about keys', () => {
  const seed = hex('4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb');
  const key = c.ed25519Public(seed);
  const signature = c.ed25519Sign(seed, hex('72'));
  expect(text(key)).toBe('3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c');
  expect(text(signature)).toBe(
    '92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da' +
      '085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00',
  );
  expect(c.ed25519Verify(signature, hex('72'), key)).toBe(true);
  expect(c.ed25519Verify(signature, hex('73'), key)).toBe(false);
  expect(c.ed25519Verify(signature.subarray(1), hex('72'), key)).toBe(false);
  // Made with the same seed, but with a point of order 8 added to the one in the signature.
  const stray = hex(
    '7bbe89802b25f672b1f1a193dde2485508375efe39e56779e532ea868f53d716' +
      '23378d5d17bf8ffe2e0f0d9e183fa8114655422e519314d854e444eff83d220d',
  );
  expect(c.ed25519Verify(stray, hex('72'), key)).toBe(false);

  expect(c.ed25519PointOk(key)).toBe(true);
  const bad: Record<string, string> = {
    'the neutral point': `01${'00'.repeat(31)}`,
    'the same with a second spelling (y = p + 1)': `ee${'ff'.repeat(30)}7f`,
    'a point of order 8': 'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a',
    'no point at all': `02${'00'.repeat(31)}`,
    'too short': '3d40',
  };
  for (const [what, point] of Object.entries(bad)) expect(c.ed25519PointOk(hex(point)), what).toBe(false);
});

test('HKDF agrees with RFC 5869, case 1', () => {
  const okm = c.hkdfSha256({
    ikm: hex('0b'.repeat(22)),
    salt: hex('000102030405060708090a0b0c'),
    info: hex('f0f1f2f3f4f5f6f7f8f9'),
    length: 42,
  });
  expect(text(okm)).toBe(
    '3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865',
  );
});

test('AES-256-GCM agrees with its authors’ test case 16 and refuses a changed byte', () => {
  const key = hex('feffe9928665731c6d6a8f9467308308'.repeat(2));
  const nonce = hex('cafebabefacedbaddecaf888');
  const aad = hex('feedfacedeadbeeffeedfacedeadbeefabaddad2');
  const plain = hex(
    'd9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72' +
      '1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39',
  );
  const sealed = c.aesGcmSeal({ key, nonce, aad, plain });
  expect(text(sealed)).toBe(
    '522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa' +
      '8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662' +
      '76fc6ece0f4e1768cddf8853bb2d551b',
  );
  expect(c.aesGcmOpen({ key, nonce, aad, sealed })).toEqual(plain);
  expect(() => c.aesGcmOpen({ key, nonce, aad: none, sealed })).toThrow();
});

test('ChaCha20-Poly1305 opens what it sealed and nothing else', () => {
  const [key, nonce, plain] = [c.randomBytes(32), c.randomBytes(12), utf8('outbox')];
  const sealed = c.chachaSeal(key, nonce, plain);
  expect(sealed.length).toBe(plain.length + 16);
  expect(c.chachaOpen(key, nonce, sealed)).toEqual(plain);
  sealed[0]! ^= 1;
  expect(() => c.chachaOpen(key, nonce, sealed)).toThrow();
});

test('a hash taken in pieces equals the whole', () => {
  const running = c.startHash('sha256');
  running.update(utf8('a'));
  running.update(utf8('bc'));
  expect(text(running.digest())).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
  expect(c.sha256(utf8('abc'))).toEqual(
    hex('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad'),
  );
});
