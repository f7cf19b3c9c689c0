// Which public keys are accepted, the keys of a device and of an account, and signatures bound to a purpose.
import { randomBytes, sha256 } from '../platform/crypto/crypto';
import {
  ed25519PointOk,
  ed25519Public,
  ed25519Sign,
  ed25519Verify,
  x25519Public,
} from '../platform/crypto/curves';
import { type Bytes, b64u, canonicalB64, concat, lp } from './bytes';
import { SecretError } from './errors';
import { SECRET_KEY_B64_LEN, SECRET_SDID_BYTES, SECRET_SIG_B64_LEN } from './limits';

export const SECRET_KEY_BYTES = 32;
export const SECRET_SIG_BYTES = 64;

/** The X25519 pair encrypts to the device; the Ed25519 pair signs as the device and names it. */
export interface SecretDeviceKeys {
  readonly xSk: Bytes;
  readonly xPub: Bytes;
  readonly edSk: Bytes;
  readonly edPub: Bytes;
  readonly sdId: string;
}

const FIELD_PRIME = 2n ** 255n - 19n;
/** Every encoding of the low-order points, with which the shared secret would be the same for everybody. */
const LOW_ORDER: ReadonlySet<bigint> = new Set([
  0n,
  1n,
  0x00b8495f16056286fdb1329ceb8d09da6ac49ff1fae35616aeb8413b7c7aebe0n,
  0x57119fd0dd4e22d8868e1c58c45c44045bef839c55b1d0b1248c50a3bc959c5fn,
  FIELD_PRIME - 1n,
  FIELD_PRIME,
  FIELD_PRIME + 1n,
]);

function littleEndian(bytes: Uint8Array): bigint {
  let hex = '0x';
  for (let i = bytes.length - 1; i >= 0; i--) hex += bytes[i]!.toString(16).padStart(2, '0');
  return BigInt(hex);
}

export const isAcceptableDevicePub = (pub: Uint8Array): boolean =>
  pub.length === SECRET_KEY_BYTES && !LOW_ORDER.has(BigInt.asUintN(255, littleEndian(pub)));

export const isCanonicalX25519Pub = (pub: Uint8Array): boolean =>
  isAcceptableDevicePub(pub) && littleEndian(pub) < FIELD_PRIME;

// Results are cached: the point test costs a full multiplication, and a page of rosters names the same few keys
// hundreds of times.
const JUDGED_KEYS_MAX = 4096;
const judgedKeys = new Map<string, boolean>();

export function isAcceptableSigningPub(pub: Uint8Array): boolean {
  if (pub.length !== SECRET_KEY_BYTES) return false;
  const name = b64u(pub);
  const known = judgedKeys.get(name);
  if (known !== undefined) return known;
  const ok = ed25519PointOk(pub);
  if (judgedKeys.size >= JUDGED_KEYS_MAX) judgedKeys.delete(judgedKeys.keys().next().value!);
  judgedKeys.set(name, ok);
  return ok;
}

export const sdIdOf = (edPub: Uint8Array): string => b64u(sha256(edPub).subarray(0, SECRET_SDID_BYTES));

export const isSdIdShape = (value: unknown): value is string =>
  canonicalB64(value, SECRET_SDID_BYTES)?.length === SECRET_SDID_BYTES;

/** Checks the length only. */
export const isKeyB64Shape = (value: unknown): value is string =>
  typeof value === 'string' && value.length === SECRET_KEY_B64_LEN;

/** Checks the length only. */
export const isSigB64Shape = (value: unknown): value is string =>
  typeof value === 'string' && value.length === SECRET_SIG_B64_LEN;

/** Keeps the given arrays themselves, so that wiping the keys leaves no copy behind. */
export function secretDeviceKeysFrom(xSk: Bytes, edSk: Bytes): SecretDeviceKeys {
  if (xSk.length !== SECRET_KEY_BYTES || edSk.length !== SECRET_KEY_BYTES) {
    throw new SecretError('bad-input', 'device secret length');
  }
  const edPub = ed25519Public(edSk);
  return { xSk, xPub: x25519Public(xSk), edSk, edPub, sdId: sdIdOf(edPub) };
}

export const generateSecretDeviceKeys = (): SecretDeviceKeys =>
  secretDeviceKeysFrom(randomBytes(SECRET_KEY_BYTES), randomBytes(SECRET_KEY_BYTES));

/** A fresh account identity key. */
export const generateAik = (): Bytes => randomBytes(SECRET_KEY_BYTES);

export function aikPubOf(aik: Uint8Array): Bytes {
  if (aik.length !== SECRET_KEY_BYTES) throw new SecretError('bad-input', 'AIK length');
  return ed25519Public(aik);
}

/** The label keeps a signature made for one purpose from counting for another. */
export const signCtx = (seed: Uint8Array, label: string, message: Uint8Array): Bytes =>
  ed25519Sign(seed, concat(lp(label), message));

export const verifyCtx = (
  pub: Uint8Array,
  signature: Uint8Array,
  label: string,
  message: Uint8Array,
): boolean =>
  isAcceptableSigningPub(pub) &&
  signature.length === SECRET_SIG_BYTES &&
  ed25519Verify(signature, concat(lp(label), message), pub);
