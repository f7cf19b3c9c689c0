// Carries the content key of one media item to one signed-in device, bound to the item and the device's key.
import { randomBytes } from '../../platform/crypto/crypto';
import { x25519Public } from '../../platform/crypto/curves';
import { type Bytes, b64u, concat, decodeB64, lp, utf8, wipe } from '../bytes';
import { WrapError } from '../errors';
import { isAcceptableDevicePub } from '../keys';
import {
  openBytesFromDevice,
  type SealOptions,
  sealBytesToDevice,
  sealOnce,
  type WrapEphemeral,
} from '../sealedBox';
import {
  type ContentKey,
  isContentKey,
  PACKED_KEY_BYTES,
  packContentKey,
  parseKeyEnvelope,
  toKeyEnvelope,
  unpackContentKey,
} from './contentKey';

export const WRAP_VERSION = 1;
export const WRAP_BYTES = 97;
export const WRAP_B64_LEN = 130;
export const DEVICE_KEY_BYTES = 32;
export const DEVICE_PUB_B64_LEN = 43;
export const MEDIA_KEY_ID_MAX = 64;
/** Most device wraps for one media object. */
export const MEDIA_WRAPS_MAX_PER_OBJECT = 48;

const ID_MAX = 128;

interface DeviceKeyPair {
  readonly secretKey: Bytes;
  readonly publicKey: Bytes;
}

export const devicePublicKey = (secretKey: Uint8Array): Bytes => x25519Public(secretKey);

export function generateDeviceKeyPair(): DeviceKeyPair {
  const secretKey = randomBytes(DEVICE_KEY_BYTES);
  return { secretKey, publicKey: devicePublicKey(secretKey) };
}

/** The bytes of a text of exactly this length and, if one is given, this first byte; else null. */
export function shapedBytes(value: unknown, textLength: number, firstByte?: number): Bytes | null {
  if (typeof value !== 'string' || value.length !== textLength) return null;
  const bytes = decodeB64(value);
  return bytes && (firstByte === undefined || bytes[0] === firstByte) ? bytes : null;
}

export function parseDevicePub(value: unknown): Bytes | null {
  const bytes = shapedBytes(value, DEVICE_PUB_B64_LEN);
  return bytes && isAcceptableDevicePub(bytes) ? bytes : null;
}

export function requireId(field: string, value: unknown): void {
  if (typeof value !== 'string' || value === '' || value.length > ID_MAX) {
    throw new WrapError('bad-input', `${field} must be a 1..${ID_MAX}-char string`);
  }
}

export const isWrapShape = (value: unknown): value is string =>
  shapedBytes(value, WRAP_B64_LEN, WRAP_VERSION) !== null;

export const wrapInfo = (mediaId: string, keyId: string): Bytes =>
  concat(utf8('ynmduftl-sbrlr-ihxw-t3'), lp(mediaId), lp(keyId));

export const wrapAad = (mediaId: string, keyId: string): Bytes =>
  concat(utf8('pq-wrap-v1'), lp(mediaId), lp(keyId));

export function sealWrap(
  contentKey: ContentKey,
  mediaId: string,
  keyId: string,
  ephemeral: WrapEphemeral,
  nonce?: Uint8Array,
): string {
  requireId('mediaId', mediaId);
  requireId('keyId', keyId);
  if (!isContentKey(contentKey)) throw new WrapError('bad-input', 'not a v1 content key');
  const plain = packContentKey(contentKey);
  try {
    const [info, aad] = [wrapInfo(mediaId, keyId), wrapAad(mediaId, keyId)];
    return b64u(sealBytesToDevice({ plain, info, aad, ephemeral, version: WRAP_VERSION, nonce }));
  } finally {
    wipe(plain);
  }
}

export function wrapForDevice(
  contentKey: ContentKey,
  mediaId: string,
  keyId: string,
  devicePub: Uint8Array,
  options: SealOptions = {},
): string {
  return sealOnce(devicePub, options, (ephemeral) =>
    sealWrap(contentKey, mediaId, keyId, ephemeral, options.nonce),
  );
}

export function openWrap(wrap: string, mediaId: string, keyId: string, secretKey: Uint8Array): ContentKey {
  requireId('mediaId', mediaId);
  requireId('keyId', keyId);
  const box = shapedBytes(wrap, WRAP_B64_LEN, WRAP_VERSION);
  if (!box) throw new WrapError('bad-wrap', 'not a wrap');
  const [info, aad] = [wrapInfo(mediaId, keyId), wrapAad(mediaId, keyId)];
  const contentKey = unpackContentKey(
    openBytesFromDevice({ box, info, aad, secretKey, version: WRAP_VERSION, plainLength: PACKED_KEY_BYTES }),
  );
  if (!contentKey) throw new WrapError('bad-wrap', 'wrap carries a bad chunk size');
  return contentKey;
}

/** Wraps the content key anew, for another device key. */
export function rewrap(
  wrap: string,
  mediaId: string,
  keyId: string,
  secretKey: Uint8Array,
  otherKeyId: string,
  otherPub: Uint8Array,
): string {
  const contentKey = openWrap(wrap, mediaId, keyId, secretKey);
  try {
    return wrapForDevice(contentKey, mediaId, otherKeyId, otherPub);
  } finally {
    wipe(contentKey.key);
  }
}

export function openWrapToEnvelope(
  wrap: string,
  mediaId: string,
  keyId: string,
  secretKey: Uint8Array,
): string {
  return toKeyEnvelope(openWrap(wrap, mediaId, keyId, secretKey));
}

export const envelopeToKey = (keyEnvelope: string): ContentKey => parseKeyEnvelope(keyEnvelope);
