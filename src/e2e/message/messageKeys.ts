// The content key of a secret message, new for each version of it: what it encrypts and commits to, how it reaches a
// device, and how the sending device signs the whole.
import { hkdfSha256, sha256 } from '../../platform/crypto/crypto';
import { type Bytes, b64u, canonicalB64, concat, decodeB64, fromB64, lp, u32be, utf8, wipe } from '../bytes';
import { demand, orNull } from '../errors';
import { isCanonicalX25519Pub, SECRET_SIG_BYTES, signCtx, verifyCtx } from '../keys';
import { SECRET_CT_B64_MAX, SECRET_CT_V2_B64_MAX, SECRET_SDID_BYTES, SECRET_UUID_BYTES } from '../limits';
import type { SealOptions } from '../sealedBox';
import { demandCk, isKeyWrap, type SealFormat, unwrapKey, wrapKey } from '../sealedBoxLp';
import { ENVELOPE_V2_VERSION, ENVELOPE_VERSION, isV2Header, type SecretHeader } from './header';

export const CTX_CK = 'pq-secret-ck-v1';
export const CTX_MSG_AAD = 'pq-secret-msg-v1';
export const CTX_MSG_AAD_V2 = 'pq-secret-msg-v2';
export const CTX_MSG_SIG = 'rozerivu-secret-msg-v1';
export const CTX_MSG_SIG_V2 = 'rozerivu-secret-msg-v2';
export const CTX_MSG_WRAP_INFO = 'rozerivu-secret-wrap-v1';
export const CTX_MSG_WRAP_AAD = 'pq-swrap-v1';
export const MSG_WRAP_VERSION = 3;

const MSG_WRAP: SealFormat = {
  version: MSG_WRAP_VERSION,
  infoLabel: CTX_MSG_WRAP_INFO,
  aadLabel: CTX_MSG_WRAP_AAD,
};

/** The authentication tag alone takes 22 characters. */
const CT_B64_MIN = 23;

export interface MessageKeys {
  readonly encKey: Bytes;
  /** Stands in the header, so that one message cannot open to different texts under different keys. */
  readonly keyCommit: Bytes;
}

export function messageKeys(ck: Uint8Array, fromUserId: string, uuid: string, editSeq: number): MessageKeys {
  demandCk(ck);
  const id = fromB64(uuid, SECRET_UUID_BYTES, 'uuid');
  const info = concat(lp(CTX_CK), lp(fromUserId), id, u32be(editSeq));
  const both = hkdfSha256({ ikm: ck, salt: new Uint8Array(), info, length: 64 });
  const keys = { encKey: both.slice(0, 32), keyCommit: both.slice(32) };
  wipe(both);
  return keys;
}

export const messageAad = (headerBytes: Uint8Array): Bytes =>
  concat(lp(isV2Header(headerBytes) ? CTX_MSG_AAD_V2 : CTX_MSG_AAD), headerBytes);

// The signature.

const signatureLabel = (headerBytes: Uint8Array): string =>
  isV2Header(headerBytes) ? CTX_MSG_SIG_V2 : CTX_MSG_SIG;

export function messageSigBytes(headerBytes: Uint8Array, ctHash: Uint8Array): Bytes {
  demand(ctHash.length === 32, 'bad-input', 'ct hash');
  return concat(headerBytes, ctHash);
}

export const signMessage = ({
  edSk,
  headerBytes,
  ctHash,
}: {
  readonly edSk: Uint8Array;
  readonly headerBytes: Uint8Array;
  readonly ctHash: Uint8Array;
}): string => b64u(signCtx(edSk, signatureLabel(headerBytes), messageSigBytes(headerBytes, ctHash)));

export const verifyMessageHash = ({
  edPub,
  headerBytes,
  ctHash,
  sig,
}: {
  readonly edPub: Uint8Array;
  readonly headerBytes: Uint8Array;
  readonly ctHash: Uint8Array;
  readonly sig: unknown;
}): boolean =>
  orNull(() =>
    verifyCtx(
      edPub,
      fromB64(sig, SECRET_SIG_BYTES, 'sig'),
      signatureLabel(headerBytes),
      messageSigBytes(headerBytes, ctHash),
    ),
  ) ?? false;

export const verifyMessage = ({
  edPub,
  headerBytes,
  ciphertext,
  sig,
}: {
  readonly edPub: Uint8Array;
  readonly headerBytes: Uint8Array;
  readonly ciphertext: Uint8Array;
  readonly sig: unknown;
}): boolean => verifyMessageHash({ edPub, headerBytes, ctHash: sha256(ciphertext), sig });

// Wraps for devices.

/** The content key, sealed to one device. */
export interface MessageWrap {
  readonly sdId: string;
  readonly wrap: string;
}

const wrapBind = (fromUserId: string, uuid: string, editSeq: number, sdId: string): Bytes =>
  concat(
    lp(fromUserId),
    fromB64(uuid, SECRET_UUID_BYTES, 'uuid'),
    u32be(editSeq),
    fromB64(sdId, SECRET_SDID_BYTES, 'sdId'),
  );

export function wrapMessageKey(
  ck: Uint8Array,
  fromUserId: string,
  uuid: string,
  editSeq: number,
  sdId: string,
  xPub: Uint8Array,
  options?: SealOptions,
): string {
  demandCk(ck);
  demand(isCanonicalX25519Pub(xPub), 'bad-input', 'xPub');
  return wrapKey(
    MSG_WRAP,
    { bind: wrapBind(fromUserId, uuid, editSeq, sdId), recipientPub: xPub, ck },
    options,
  );
}

export const isMsgWrapShape = (text: unknown): text is string => isKeyWrap(MSG_WRAP, text);

export const openMessageKey = (
  wrap: unknown,
  fromUserId: string,
  uuid: string,
  editSeq: number,
  sdId: string,
  xSk: Uint8Array,
  xPub?: Bytes,
): Bytes | null =>
  orNull(() =>
    unwrapKey(MSG_WRAP, {
      bind: wrapBind(fromUserId, uuid, editSeq, sdId),
      wrap,
      secretKey: xSk,
      publicKey: xPub,
    }),
  );

// The ciphertext.

/** Null unless the text can be the ciphertext of a message of that version. */
export function ctBytes(ct: unknown, version: number = ENVELOPE_VERSION): Bytes | null {
  const max = version === ENVELOPE_V2_VERSION ? SECRET_CT_V2_B64_MAX : SECRET_CT_B64_MAX;
  return typeof ct === 'string' && ct.length >= CT_B64_MIN
    ? canonicalB64(ct, Math.floor((max * 3) / 4))
    : null;
}

export const isCtShape = (ct: unknown, version?: number): ct is string => ctBytes(ct, version) !== null;

export function ctHashB64(ct: string): string {
  const bytes = decodeB64(ct);
  demand(bytes !== null, 'bad-input', 'ct is not base64url');
  return b64u(sha256(bytes));
}

// Ids of a message.

/** Names one version of one message. */
export const versionKey = ({ from, uuid, editSeq }: SecretHeader): string =>
  [from.userId, uuid, editSeq].join('\0');

/** Tells two sealings of the same version apart. */
export const envelopeDigest = ({
  header,
  ct,
  sig,
}: Readonly<Record<'header' | 'ct' | 'sig', string>>): string =>
  b64u(sha256(utf8([header, ct, sig].join('.'))));
