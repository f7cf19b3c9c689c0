import { gcm } from '@noble/ciphers/aes.js';

type Bytes = Uint8Array<ArrayBuffer>;

interface GcmKey {
  readonly key: Uint8Array;
  readonly nonce: Uint8Array;
  readonly aad: Uint8Array;
}

/** The ciphertext with its 16-byte tag behind it. */
export const aesGcmSeal = ({ key, nonce, aad, plain }: GcmKey & { readonly plain: Uint8Array }): Bytes =>
  gcm(key, nonce, aad).encrypt(plain);

/** Throws when key, nonce, associated data or a single bit is wrong. */
export const aesGcmOpen = ({ key, nonce, aad, sealed }: GcmKey & { readonly sealed: Uint8Array }): Bytes =>
  gcm(key, nonce, aad).decrypt(sealed);
