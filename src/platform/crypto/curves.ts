import { ed25519, x25519 } from '@noble/curves/ed25519.js';

type Bytes = Uint8Array<ArrayBuffer>;

export const x25519Public = (secret: Uint8Array): Bytes => x25519.getPublicKey(secret);

/** Throws for a public key of small order, which would give the same secret to everybody. */
export const x25519Shared = (secret: Uint8Array, publicKey: Uint8Array): Bytes =>
  x25519.getSharedSecret(secret, publicKey);

export const ed25519Public = (seed: Uint8Array): Bytes => ed25519.getPublicKey(seed);

export const ed25519Sign = (seed: Uint8Array, message: Uint8Array): Bytes => ed25519.sign(message, seed);

/**
 * False for anything malformed. Every device must judge a signature alike, so the strict rules hold, and the
 * point in it must be one of the main group: the library overlooks that, other implementations don't.
 */
export function ed25519Verify(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean {
  try {
    return (
      ed25519.verify(signature, message, publicKey, { zip215: false }) &&
      ed25519.Point.fromBytes(signature.subarray(0, 32)).isTorsionFree()
    );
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
