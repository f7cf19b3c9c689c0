// Everything here is synchronous and the same in the browser, on the phone and in Node, which WebCrypto is
// not: it only gives promises, and nothing at all on plain http.
import { gcm } from '@noble/ciphers/aes.js';
import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import { ed25519, x25519 } from '@noble/curves/ed25519.js';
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

export const hkdfSha256 = (ikm: Uint8Array, salt: Uint8Array, info: Uint8Array, length: number): Bytes =>
  hkdf(sha256Hash, ikm, salt, info, length);

/** The ciphertext with its 16-byte tag behind it. */
export const aesGcmSeal = (key: Uint8Array, nonce: Uint8Array, aad: Uint8Array, plain: Uint8Array): Bytes =>
  gcm(key, nonce, aad).encrypt(plain);

/** Throws when key, nonce, associated data or a single bit is wrong. */
export const aesGcmOpen = (key: Uint8Array, nonce: Uint8Array, aad: Uint8Array, sealed: Uint8Array): Bytes =>
  gcm(key, nonce, aad).decrypt(sealed);

/** ChaCha20-Poly1305 with a 12-byte nonce: the ciphertext with its 16-byte tag behind it. */
export const chachaSeal = (key: Uint8Array, nonce: Uint8Array, plain: Uint8Array): Bytes =>
  chacha20poly1305(key, nonce).encrypt(plain);

/** Throws when anything does not match. */
export const chachaOpen = (key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array): Bytes =>
  chacha20poly1305(key, nonce).decrypt(sealed);

export const x25519Public = (secret: Uint8Array): Bytes => x25519.getPublicKey(secret);

/** Throws for a public key of small order, which would give the same secret to everybody. */
export const x25519Shared = (secret: Uint8Array, publicKey: Uint8Array): Bytes =>
  x25519.getSharedSecret(secret, publicKey);

export const ed25519Public = (seed: Uint8Array): Bytes => ed25519.getPublicKey(seed);

export const ed25519Sign = (seed: Uint8Array, message: Uint8Array): Bytes => ed25519.sign(message, seed);

/** False for anything malformed. The strict rules: every device must judge a signature alike. */
export function ed25519Verify(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean {
  try {
    return ed25519.verify(signature, message, publicKey, { zip215: false });
  } catch {
    return false;
  }
}

/** Whether the bytes are the one valid spelling of a point in the main group; costly, so cache the answer. */
export function ed25519PointOk(publicKey: Uint8Array): boolean {
  try {
    const point = ed25519.Point.fromBytes(publicKey, false);
    return !point.isSmallOrder() && point.isTorsionFree();
  } catch {
    return false;
  }
}
