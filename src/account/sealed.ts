// Bytes sealed with ChaCha20-Poly1305: a fresh 12-byte nonce, then the ciphertext with its tag.
import { type Bytes, concat } from '../e2e/bytes';
import { chachaOpen, chachaSeal, randomBytes } from '../platform/crypto/crypto';

export const SEAL_KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
export const MIN_SEALED_BYTES = NONCE_BYTES + TAG_BYTES;

export function seal(key: Uint8Array, plain: Uint8Array): Bytes {
  const nonce = randomBytes(NONCE_BYTES);
  return concat(nonce, chachaSeal(key, nonce, plain));
}

/** Null if the key is wrong or the bytes were changed. */
export function openSealed(key: Uint8Array, sealed: Uint8Array): Bytes | null {
  if (sealed.length < MIN_SEALED_BYTES) return null;
  try {
    return chachaOpen(key, sealed.subarray(0, NONCE_BYTES), sealed.subarray(NONCE_BYTES));
  } catch {
    return null;
  }
}
