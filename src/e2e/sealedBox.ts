// A sealed box carries a short secret to one X25519 key: version, one-time key, nonce, AES-256-GCM.
import { aesGcmOpen, aesGcmSeal } from '../platform/crypto/aesGcm';
import { hkdfSha256, randomBytes } from '../platform/crypto/crypto';
import { x25519Public, x25519Shared } from '../platform/crypto/curves';
import { type Bytes, concat, wipe } from './bytes';
import { WrapError } from './errors';
import { isAcceptableDevicePub } from './keys';
import { SEALED_BOX_OVERHEAD } from './limits';

const NONCE_BYTES = 12;
const NONCE_AT = 1 + 32;
const CIPHERTEXT_AT = NONCE_AT + NONCE_BYTES;

/** The sender's half of a box. One may serve several boxes to its device; wipe `shared` after the last. */
export interface WrapEphemeral {
  readonly ephPub: Bytes;
  readonly devicePub: Bytes;
  readonly shared: Bytes;
}

/** Fixed values make the output reproducible; left out, both are drawn at random. */
export interface SealOptions {
  readonly ephSecretKey?: Uint8Array;
  readonly nonce?: Uint8Array;
}

export const randomNonce = (): Bytes => randomBytes(NONCE_BYTES);

function sharedSecret(secretKey: Uint8Array, peerPub: Uint8Array): Bytes {
  if (!isAcceptableDevicePub(peerPub)) throw new WrapError('bad-pub', 'unacceptable device public key');
  let shared: Bytes;
  try {
    shared = x25519Shared(secretKey, peerPub);
  } catch {
    throw new WrapError('bad-pub', 'X25519 refused the key');
  }
  if (shared.every((byte) => byte === 0)) throw new WrapError('bad-pub', 'all-zero shared secret');
  return shared;
}

export function wrapEphemeralFor(devicePub: Uint8Array, ephSecretKey?: Uint8Array): WrapEphemeral {
  const secret = ephSecretKey ? new Uint8Array(ephSecretKey) : randomBytes(32);
  try {
    const shared = sharedSecret(secret, devicePub);
    return { ephPub: x25519Public(secret), devicePub: new Uint8Array(devicePub), shared };
  } finally {
    wipe(secret);
  }
}

/** Seals a single box, and wipes the sender's half afterwards. */
export function sealOnce<T>(
  devicePub: Uint8Array,
  { ephSecretKey }: SealOptions,
  seal: (ephemeral: WrapEphemeral) => T,
): T {
  const ephemeral = wrapEphemeralFor(devicePub, ephSecretKey);
  try {
    return seal(ephemeral);
  } finally {
    wipe(ephemeral.shared);
  }
}

const boxKey = ({ ephPub, devicePub, shared }: WrapEphemeral, info: Uint8Array): Bytes =>
  hkdfSha256({ ikm: shared, salt: concat(ephPub, devicePub), info, length: 32 });

export function sealBytesToDevice({
  plain,
  info,
  aad,
  ephemeral,
  version,
  nonce = randomNonce(),
}: {
  readonly plain: Uint8Array;
  readonly info: Uint8Array;
  readonly aad: Uint8Array;
  readonly ephemeral: WrapEphemeral;
  readonly version: number;
  readonly nonce?: Uint8Array;
}): Bytes {
  const key = boxKey(ephemeral, info);
  try {
    return concat(Uint8Array.of(version), ephemeral.ephPub, nonce, aesGcmSeal({ key, nonce, aad, plain }));
  } finally {
    wipe(key);
  }
}

export function openBytesFromDevice({
  box,
  info,
  aad,
  secretKey,
  version,
  plainLength,
  publicKey,
}: {
  readonly box: Uint8Array;
  readonly info: Uint8Array;
  readonly aad: Uint8Array;
  readonly secretKey: Uint8Array;
  readonly version: number;
  readonly plainLength: number;
  /** The public key of `secretKey`; spares deriving it for each box where many are opened. */
  readonly publicKey?: Uint8Array<ArrayBuffer>;
}): Bytes {
  if (box.length !== SEALED_BOX_OVERHEAD + plainLength || box[0] !== version) {
    throw new WrapError('bad-wrap', 'not a wrap');
  }
  const ephPub = new Uint8Array(box.subarray(1, NONCE_AT));
  let shared: Bytes;
  try {
    shared = sharedSecret(secretKey, ephPub);
  } catch {
    throw new WrapError('bad-wrap', 'wrap ephemeral is not an acceptable key');
  }
  const key = boxKey({ ephPub, devicePub: publicKey ?? x25519Public(secretKey), shared }, info);
  try {
    return aesGcmOpen({
      key,
      nonce: box.subarray(NONCE_AT, CIPHERTEXT_AT),
      aad,
      sealed: box.subarray(CIPHERTEXT_AT),
    });
  } catch {
    throw new WrapError('bad-wrap', 'wrap failed authentication');
  } finally {
    wipe(shared, key);
  }
}
