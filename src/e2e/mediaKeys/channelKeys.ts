// Channel media keys (CMK): one key for each epoch of a channel. It reaches every member device once, in a
// wrap, and seals the content key of each item. A check value (KCV) tells which key it is without revealing it.
import { aesGcmOpen, aesGcmSeal } from '../../platform/crypto/aesGcm';
import { hmacSha256, randomBytes } from '../../platform/crypto/crypto';
import { type Bytes, b64u, bytesEqual, concat, isWholeNumber, lp, utf8, wipe } from '../bytes';
import { WrapError } from '../errors';
import {
  openBytesFromDevice,
  randomNonce,
  type SealOptions,
  sealBytesToDevice,
  sealOnce,
  type WrapEphemeral,
} from '../sealedBox';
import {
  type ContentKey,
  isContentKey,
  packContentKey,
  parseKeyEnvelope,
  toKeyEnvelope,
  unpackContentKey,
} from './contentKey';
import { requireId, shapedBytes } from './mediaWrap';

export const CMK_BYTES = 32;
export const CMK_WRAP_VERSION = 2;
export const CMK_SEAL_VERSION = 1;
export const CMK_WRAP_BYTES = 93;
export const CMK_SEAL_BYTES = 65;
export const CMK_WRAP_B64_LEN = 124;
export const CMK_SEAL_B64_LEN = 87;
export const KCV_B64_LEN = 43;
/** Most wraps that one epoch commit carries. */
export const CMK_WRAPS_MAX_PER_COMMIT = 48;

const NONCE_END = 13;

type NonceOption = Pick<SealOptions, 'nonce'>;

export const isEpochNumber = (value: unknown): value is number =>
  isWholeNumber(value, 0, Number.MAX_SAFE_INTEGER);

export const isCmkWrapShape = (value: unknown): value is string =>
  shapedBytes(value, CMK_WRAP_B64_LEN, CMK_WRAP_VERSION) !== null;

export const isCmkSealShape = (value: unknown): value is string =>
  shapedBytes(value, CMK_SEAL_B64_LEN, CMK_SEAL_VERSION) !== null;

export const isKcvShape = (value: unknown): value is string => shapedBytes(value, KCV_B64_LEN) !== null;

export const generateCmk = (): Bytes => randomBytes(CMK_BYTES);

function requireCmk(cmk: Uint8Array): void {
  if (cmk.length !== CMK_BYTES) throw new WrapError('bad-input', 'not a channel media key');
}

function epochText(epoch: number): Bytes {
  if (!isEpochNumber(epoch)) throw new WrapError('bad-input', 'epoch must be a non-negative integer');
  return lp(String(epoch));
}

const boundTo = (label: string, channelId: string, epoch: number, ...ids: readonly string[]): Bytes =>
  concat(utf8(label), lp(channelId), epochText(epoch), ...ids.map(lp));

export const cmkWrapInfo = (channelId: string, epoch: number, keyId: string): Bytes =>
  boundTo('rozerivu-cmk-wrap-v1', channelId, epoch, keyId);

export const cmkWrapAad = (channelId: string, epoch: number, keyId: string): Bytes =>
  boundTo('pq-cmk-wrap-v1', channelId, epoch, keyId);

export const cmkSealAad = (channelId: string, epoch: number, mediaId: string): Bytes =>
  boundTo('pq-cmk-seal-v1', channelId, epoch, mediaId);

export function cmkKcv(cmk: Uint8Array, channelId: string, epoch: number): string {
  requireId('channelId', channelId);
  requireCmk(cmk);
  return b64u(hmacSha256(cmk, boundTo('pq-cmk-kcv-v1', channelId, epoch)));
}

export function cmkMatchesKcv(cmk: Uint8Array, channelId: string, epoch: number, kcv: unknown): boolean {
  const expected = shapedBytes(kcv, KCV_B64_LEN);
  return expected !== null && bytesEqual(shapedBytes(cmkKcv(cmk, channelId, epoch), KCV_B64_LEN)!, expected);
}

export function sealCmkWrap(
  cmk: Uint8Array,
  channelId: string,
  epoch: number,
  keyId: string,
  ephemeral: WrapEphemeral,
  { nonce }: NonceOption = {},
): string {
  requireId('channelId', channelId);
  requireId('keyId', keyId);
  requireCmk(cmk);
  const info = cmkWrapInfo(channelId, epoch, keyId);
  const aad = cmkWrapAad(channelId, epoch, keyId);
  return b64u(sealBytesToDevice({ plain: cmk, info, aad, ephemeral, version: CMK_WRAP_VERSION, nonce }));
}

export function cmkWrapForDevice(
  cmk: Uint8Array,
  channelId: string,
  epoch: number,
  keyId: string,
  devicePub: Uint8Array,
  options: SealOptions = {},
): string {
  return sealOnce(devicePub, options, (ephemeral) =>
    sealCmkWrap(cmk, channelId, epoch, keyId, ephemeral, options),
  );
}

export function openCmkWrap(
  wrap: string,
  channelId: string,
  epoch: number,
  keyId: string,
  secretKey: Uint8Array,
): Bytes {
  requireId('channelId', channelId);
  requireId('keyId', keyId);
  const box = shapedBytes(wrap, CMK_WRAP_B64_LEN, CMK_WRAP_VERSION);
  if (!box) throw new WrapError('bad-wrap', 'not a channel key wrap');
  const info = cmkWrapInfo(channelId, epoch, keyId);
  const aad = cmkWrapAad(channelId, epoch, keyId);
  return openBytesFromDevice({
    box,
    info,
    aad,
    secretKey,
    version: CMK_WRAP_VERSION,
    plainLength: CMK_BYTES,
  });
}

export function sealContentKey(
  contentKey: ContentKey,
  cmk: Uint8Array,
  channelId: string,
  epoch: number,
  mediaId: string,
  { nonce = randomNonce() }: NonceOption = {},
): string {
  requireId('channelId', channelId);
  requireId('mediaId', mediaId);
  requireCmk(cmk);
  if (!isContentKey(contentKey)) throw new WrapError('bad-input', 'not a v1 content key');
  const aad = cmkSealAad(channelId, epoch, mediaId);
  const plain = packContentKey(contentKey);
  try {
    return b64u(concat(Uint8Array.of(CMK_SEAL_VERSION), nonce, aesGcmSeal({ key: cmk, nonce, aad, plain })));
  } finally {
    wipe(plain);
  }
}

export function openContentKey(
  seal: string,
  cmk: Uint8Array,
  channelId: string,
  epoch: number,
  mediaId: string,
): ContentKey {
  requireId('channelId', channelId);
  requireId('mediaId', mediaId);
  requireCmk(cmk);
  const bytes = shapedBytes(seal, CMK_SEAL_B64_LEN, CMK_SEAL_VERSION);
  if (!bytes) throw new WrapError('bad-wrap', 'not a content key seal');
  let plain: Bytes;
  try {
    const aad = cmkSealAad(channelId, epoch, mediaId);
    plain = aesGcmOpen({
      key: cmk,
      nonce: bytes.subarray(1, NONCE_END),
      aad,
      sealed: bytes.subarray(NONCE_END),
    });
  } catch {
    throw new WrapError('bad-wrap', 'seal failed authentication');
  }
  const contentKey = unpackContentKey(plain);
  if (!contentKey) throw new WrapError('bad-wrap', 'seal carries a bad chunk size');
  return contentKey;
}

export function openContentKeyToEnvelope(
  seal: string,
  cmk: Uint8Array,
  channelId: string,
  epoch: number,
  mediaId: string,
): string {
  return toKeyEnvelope(openContentKey(seal, cmk, channelId, epoch, mediaId));
}

export const envelopeToContentKey = (keyEnvelope: string): ContentKey => parseKeyEnvelope(keyEnvelope);
