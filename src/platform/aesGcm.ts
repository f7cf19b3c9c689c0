import { gcm } from '@noble/ciphers/aes.js';

type Bytes = Uint8Array<ArrayBuffer>;

/** The ciphertext with its 16-byte tag behind it. */
export const aesGcmSeal = (key: Uint8Array, nonce: Uint8Array, aad: Uint8Array, plain: Uint8Array): Bytes =>
  gcm(key, nonce, aad).encrypt(plain);

/** Throws when key, nonce, associated data or a single bit is wrong. */
export const aesGcmOpen = (key: Uint8Array, nonce: Uint8Array, aad: Uint8Array, sealed: Uint8Array): Bytes =>
  gcm(key, nonce, aad).decrypt(sealed);
