// The secret that a new device shows, as a code to type or a QR code to scan on a device that approves it.
import { randomBytes } from '../../platform/crypto/crypto';
import { jsonObject } from '../../vocabulary/jsonObject';
import { foldBase32, fromBase32, inGroups, toBase32 } from '../base32';
import type { Bytes } from '../bytes';
import { demand } from '../errors';
import { isSdIdShape } from '../keys';
import { isSecretUserId } from '../labels';
import { SECRET_APPROVAL_CODE_LEN, SECRET_APPROVAL_SECRET_BYTES } from '../limits';

export const APPROVAL_QR_TYPE = 'rozerivu-secret-approve';
export const APPROVAL_QR_VERSION = 1;

/** Longest typed text that is read as a code, in characters; leaves room for spaces and separators. */
const TYPED_MAX = 64;

export const newApprovalSecret = (): Bytes => randomBytes(SECRET_APPROVAL_SECRET_BYTES);

export function encodeApprovalCode(secret: Uint8Array): string {
  demand(secret.length === SECRET_APPROVAL_SECRET_BYTES, 'bad-input', 'secret');
  return toBase32(secret, SECRET_APPROVAL_CODE_LEN);
}

export const formatApprovalCode = (code: string): string => inGroups(code);

export function parseApprovalCode(text: unknown): Bytes | null {
  if (typeof text !== 'string' || text.length > TYPED_MAX) return null;
  const code = foldBase32(text);
  return code.length === SECRET_APPROVAL_CODE_LEN ? fromBase32(code) : null;
}

/** Whether no further typing can turn the text into a code: it is too long or has a character outside the alphabet. */
export function isNoApprovalCode(typed: string): boolean {
  const code = foldBase32(typed);
  return code.length > SECRET_APPROVAL_CODE_LEN || fromBase32(code) === null;
}

interface ApprovalQr {
  readonly userId: string;
  /** The new device, which asks for approval. */
  readonly sdId: string;
  readonly secret: Bytes;
}

export const buildApprovalQr = ({ userId, sdId, secret }: ApprovalQr): string =>
  JSON.stringify({
    t: APPROVAL_QR_TYPE,
    v: APPROVAL_QR_VERSION,
    u: userId,
    sd: sdId,
    c: encodeApprovalCode(secret),
  });

export function parseApprovalQr(text: unknown): ApprovalQr | null {
  const qr = jsonObject(text);
  if (qr?.t !== APPROVAL_QR_TYPE || qr.v !== APPROVAL_QR_VERSION) return null;
  const { u: userId, sd: sdId, c } = qr;
  const secret = parseApprovalCode(c);
  return isSecretUserId(userId) && isSdIdShape(sdId) && secret ? { userId, sdId, secret } : null;
}
