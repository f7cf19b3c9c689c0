// The QR code that signs a device in: the server, a one-time code and, optionally, what the new device needs
// to join the account's secret chats.
import { isObject, jsonObject } from '../../vocabulary/jsonObject';
import { SECRET_KEY_B64_LEN, SECRET_SDID_B64_LEN } from '../limits';

export const LINK_QR_TYPE = 'rozerivu-link';
export const LINK_QR_VERSION = 1;

/** The approving device's half of a device-linking run. */
export interface SecretDeviceLink {
  readonly sdId: string;
  /** The approving device's one-time public key. */
  readonly aPub: string;
  /** The secret of the linking run. */
  readonly s: string;
  /** Absent for version 1 of device provisioning. */
  readonly v?: 2;
}

export interface LinkQrPayload {
  readonly url: string;
  readonly code: string;
  readonly secret?: SecretDeviceLink;
}

export const buildLinkQrPayload = ({ url, code, secret }: LinkQrPayload): string =>
  JSON.stringify({
    t: LINK_QR_TYPE,
    v: LINK_QR_VERSION,
    url,
    code,
    ...(secret && {
      sx: { sd: secret.sdId, a: secret.aPub, s: secret.s, ...(secret.v === 2 && { v: 2 }) },
    }),
  });

const isB64Of = (value: unknown, length: number): value is string =>
  typeof value === 'string' && value.length === length && /^[\w-]+$/.test(value);

function readSecret(sx: unknown): SecretDeviceLink | null {
  if (!isObject(sx)) return null;
  const { sd, a, s, v } = sx;
  if (
    !isB64Of(sd, SECRET_SDID_B64_LEN) ||
    !isB64Of(a, SECRET_KEY_B64_LEN) ||
    !isB64Of(s, SECRET_KEY_B64_LEN)
  ) {
    return null;
  }
  if (v !== undefined && v !== 2) return null;
  return { sdId: sd, aPub: a, s, ...(v === 2 && { v }) };
}

/**
 * Null for a text that is no sign-in code. A bad part for the secret chats is dropped: the code still signs the device
 * in.
 */
export function parseLinkQrPayload(text: string): LinkQrPayload | null {
  const value = jsonObject(text);
  if (value?.t !== LINK_QR_TYPE || value.v !== LINK_QR_VERSION) return null;
  const { url, code } = value;
  if (typeof url !== 'string' || url === '' || typeof code !== 'string' || code === '') return null;
  const secret = readSecret(value.sx);
  return secret ? { url, code, secret } : { url, code };
}
