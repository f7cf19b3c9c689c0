// Everything here is synchronous and the same in the browser, on the phone and in Node, which WebCrypto is
// not: it only gives promises, and nothing at all on plain http. What the first screen can do without has a
// file of its own.
import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { md5 } from '@noble/hashes/legacy.js';
import { sha256 as sha256Hash, sha512 as sha512Hash } from '@noble/hashes/sha2.js';

export { randomBytes, randomUuid } from './random';

type Bytes = Uint8Array<ArrayBuffer>;

export const sha256 = (data: Uint8Array): Bytes => sha256Hash(data);
export const sha512 = (data: Uint8Array): Bytes => sha512Hash(data);

export interface RunningHash {
  update(data: Uint8Array): void;
  /** Ends the hash; nothing can follow. */
  digest(): Bytes;
}

/** A hash over data that arrives in pieces. MD5 only finds damage, never forgery. */
export function startHash(kind: 'sha256' | 'md5'): RunningHash {
  const hash = kind === 'md5' ? md5.create() : sha256Hash.create();
  return {
    update: (data) => {
      hash.update(data);
    },
    digest: () => hash.digest(),
  };
}

export const hmacSha256 = (key: Uint8Array, data: Uint8Array): Bytes => hmac(sha256Hash, key, data);

export const hkdfSha256 = ({
  ikm,
  salt,
  info,
  length,
}: {
  readonly ikm: Uint8Array;
  readonly salt: Uint8Array;
  readonly info: Uint8Array;
  readonly length: number;
}): Bytes => hkdf(sha256Hash, ikm, salt, info, length);

/** ChaCha20-Poly1305 with a 12-byte nonce: the ciphertext with its 16-byte tag behind it. */
export const chachaSeal = (key: Uint8Array, nonce: Uint8Array, plain: Uint8Array): Bytes =>
  chacha20poly1305(key, nonce).encrypt(plain);

/** Throws when anything does not match. */
export const chachaOpen = (key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array): Bytes =>
  chacha20poly1305(key, nonce).decrypt(sealed);
