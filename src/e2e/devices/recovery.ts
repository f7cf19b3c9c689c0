// The recovery key, which the person writes down. It is never sent: keys derived from it open the blob that the
// server holds, prove to the server that the restoring device has it, and prove to that device that the blob's
// identity is the account's own.
import { hkdfSha256, hmacSha256, randomBytes, sha256 } from '../../platform/crypto/crypto';
import { ed25519Public, x25519Public } from '../../platform/crypto/curves';
import { jsonObject } from '../../vocabulary/jsonObject';
import { foldBase32, fromBase32, inGroups, toBase32 } from '../base32';
import { type Bytes, b64u, bytesEqual, concat, fromB64, lp, Reader, u32be, wipe } from '../bytes';
import { demand, orNull, SecretError } from '../errors';
import { aikPubOf, SECRET_KEY_BYTES, signCtx } from '../keys';
import { isSecretUserId } from '../labels';
import {
  SECRET_LINKS_MAX,
  SECRET_RECOVERY_BLOB_MAX_BYTES,
  SECRET_RECOVERY_CODE_LEN,
  SECRET_RECOVERY_KEY_BYTES,
} from '../limits';
import {
  type AnchorBlock,
  encodeAnchorBlock,
  readAnchorBlock,
  TOO_MANY_LINKS,
  walkLinks,
} from '../roster/anchor';
import { verifyStatement } from '../roster/statements';
import type { SealOptions } from '../sealedBox';
import { boxOf, openBound, type SealFormat, sealBound } from '../sealedBoxLp';

export const CTX_RECOVERY_CHECK = 'pq-recovery-check-v1';
export const CTX_RECOVERY_X = 'pq-recovery-x-v1';
export const CTX_RECOVERY_ANCHOR_KEY = 'pq-recovery-anchor-key-v1';
export const CTX_RECOVERY_AUTH = 'pq-recovery-auth-v1';
export const CTX_RECOVERY_ANCHOR = 'pq-recovery-anchor-v1';
export const CTX_RECOVERY_RESTORE = 'pq-recovery-restore-v1';
export const CTX_RECOVERY_BLOB_INFO = 'rozerivu-secret-recovery-v1';
export const CTX_RECOVERY_BLOB_AAD = 'pq-srecovery-v1';
export const RECOVERY_BLOB_VERSION = 8;
export const RECOVERY_QR_TYPE = 'rozerivu-secret-recovery';

const BLOB: SealFormat = {
  version: RECOVERY_BLOB_VERSION,
  infoLabel: CTX_RECOVERY_BLOB_INFO,
  aadLabel: CTX_RECOVERY_BLOB_AAD,
};
const BLOB_INNER_VERSION = 1;
const BLOB_MIN_BYTES = 162;

export const generateRecoveryKey = (): Bytes => randomBytes(SECRET_RECOVERY_KEY_BYTES);

// The code: the key and the first 12 bits of its checksum.

function withChecksum(rk: Uint8Array): Bytes {
  const [first, second] = sha256(concat(lp(CTX_RECOVERY_CHECK), rk));
  return concat(rk, Uint8Array.of(first!, second! & 0xf0));
}

export function encodeRecoveryCode(rk: Uint8Array): string {
  demand(rk.length === SECRET_RECOVERY_KEY_BYTES, 'bad-input', 'rk length');
  const bytes = withChecksum(rk);
  const code = toBase32(bytes, SECRET_RECOVERY_CODE_LEN);
  wipe(bytes);
  return code;
}

export const formatRecoveryCode = (code: string): string => inGroups(code);

export const recoveryCodeGroups = (formatted: string): string[] => formatted.split('-').filter(Boolean);

type RecoveryCodeResult =
  | { readonly ok: true; readonly rk: Bytes }
  | { readonly ok: false; readonly reason: 'chars' | 'length' | 'checksum' };

export function parseRecoveryCode(text: unknown): RecoveryCodeResult {
  const code = typeof text === 'string' ? foldBase32(text) : null;
  const bytes = code === null ? null : fromBase32(code);
  if (!bytes) return { ok: false, reason: 'chars' };
  if (code?.length !== SECRET_RECOVERY_CODE_LEN) return { ok: false, reason: 'length' };
  const rk = bytes.slice(0, SECRET_RECOVERY_KEY_BYTES);
  const expected = withChecksum(rk);
  const sound = bytesEqual(expected, bytes);
  wipe(bytes, expected);
  if (sound) return { ok: true, rk };
  wipe(rk);
  return { ok: false, reason: 'checksum' };
}

export const buildRecoveryQr = (userId: string, rk: Uint8Array): string =>
  JSON.stringify({ t: RECOVERY_QR_TYPE, v: 1, u: userId, k: encodeRecoveryCode(rk) });

export function parseRecoveryQr(text: unknown, userId: string): Bytes | null {
  const qr = jsonObject(text);
  if (qr?.t !== RECOVERY_QR_TYPE || qr.v !== 1 || qr.u !== userId || Object.keys(qr).length !== 4)
    return null;
  const parsed = parseRecoveryCode(qr.k);
  return parsed.ok ? parsed.rk : null;
}

// The keys derived from the recovery key.

export interface RecoveryKeys {
  /** Opens the blob. */
  readonly recSk: Bytes;
  readonly recPub: string;
  readonly anchorKey: Bytes;
  /** Proves to the server that this device may restore. */
  readonly recAuthSk: Bytes;
  readonly recAuthPub: string;
}

export function deriveRecoveryKeys(rk: Uint8Array, userId: string): RecoveryKeys {
  demand(
    rk.length === SECRET_RECOVERY_KEY_BYTES && isSecretUserId(userId),
    'bad-input',
    'recovery derivation',
  );
  const derive = (label: string) =>
    hkdfSha256({
      ikm: rk,
      salt: new Uint8Array(),
      info: concat(lp(label), lp(userId)),
      length: SECRET_KEY_BYTES,
    });
  const recSk = derive(CTX_RECOVERY_X);
  const recAuthSk = derive(CTX_RECOVERY_AUTH);
  return {
    recSk,
    recPub: b64u(x25519Public(recSk)),
    anchorKey: derive(CTX_RECOVERY_ANCHOR_KEY),
    recAuthSk,
    recAuthPub: b64u(ed25519Public(recAuthSk)),
  };
}

export const zeroRecovery = ({ recSk, anchorKey, recAuthSk }: RecoveryKeys): void =>
  wipe(recSk, anchorKey, recAuthSk);

/**
 * Proves that an identity is the account's own. Only a holder of the recovery key can make it, so the server can't
 * substitute another identity.
 */
export const recoveryAnchor = (
  anchorKey: Uint8Array,
  userId: string,
  anchorAikPub: string,
  recPub: string,
): string =>
  b64u(
    hmacSha256(
      anchorKey,
      concat(
        lp(CTX_RECOVERY_ANCHOR),
        lp(userId),
        fromB64(anchorAikPub, 32, 'anchorAikPub'),
        fromB64(recPub, 32, 'recPub'),
      ),
    ),
  );

// The restoring device's proof for the server.

export function restoreAuthBytes(
  userId: string,
  sessionId: string,
  nonce: string,
  newRosterHash: string,
): Bytes {
  demand(isSecretUserId(userId) && isSecretUserId(sessionId), 'bad-input', 'restore ids');
  return concat(
    lp(userId),
    lp(sessionId),
    fromB64(nonce, 32, 'nonce'),
    fromB64(newRosterHash, 32, 'newRosterHash'),
  );
}

export const signRestoreAuth = (
  recAuthSk: Uint8Array,
  userId: string,
  sessionId: string,
  nonce: string,
  newRosterHash: string,
): string =>
  b64u(signCtx(recAuthSk, CTX_RECOVERY_RESTORE, restoreAuthBytes(userId, sessionId, nonce, newRosterHash)));

export const verifyRestoreAuth = (
  recAuthPub: string,
  sig: string,
  userId: string,
  sessionId: string,
  nonce: string,
  newRosterHash: string,
): boolean =>
  verifyStatement(recAuthPub, sig, CTX_RECOVERY_RESTORE, () =>
    restoreAuthBytes(userId, sessionId, nonce, newRosterHash),
  );

// The recovery blob.

export interface RecoveryBlob extends AnchorBlock {
  readonly userId: string;
  /** The secret key of the identity to which the links lead. */
  readonly aikSk: Bytes;
  readonly hkSk: Bytes;
  /** The roster to which the secrets belong. */
  readonly epoch: number;
  readonly rosterHash: string;
}

const blobBind = (userId: string, recPub: string): Bytes => concat(lp(userId), fromB64(recPub, 32, 'recPub'));

export function sealRecoveryBlob(contents: RecoveryBlob, options?: SealOptions): string {
  const { userId, recPub, links, aikSk, hkSk, epoch, rosterHash } = contents;
  demand(isSecretUserId(userId), 'bad-input', 'userId');
  demand(links.length <= SECRET_LINKS_MAX, 'bad-input', 'links');
  const sound = aikSk.length === SECRET_KEY_BYTES && hkSk.length === SECRET_KEY_BYTES;
  demand(sound, 'bad-input', 'blob secrets');
  const before = [Uint8Array.of(BLOB_INNER_VERSION), lp(userId), encodeAnchorBlock(contents)];
  const after = [u32be(epoch), fromB64(rosterHash, 32, 'rosterHash')];
  const plain = concat(...before, aikSk, hkSk, ...after);
  try {
    return b64u(
      sealBound(
        BLOB,
        { bind: blobBind(userId, recPub), recipientPub: fromB64(recPub, 32, 'recPub'), plain },
        options,
      ),
    );
  } finally {
    wipe(plain);
  }
}

function blobBox(blob: unknown): Bytes | null {
  const box = boxOf(BLOB, blob, SECRET_RECOVERY_BLOB_MAX_BYTES);
  return box && box.length >= BLOB_MIN_BYTES ? box : null;
}

export const isRecoveryBlobShape = (blob: unknown): blob is string => blobBox(blob) !== null;

export type RecoveryBlobFailure = 'shape' | 'no-open' | 'mismatch' | 'anchor' | 'links' | 'aik';
type RecoveryBlobResult =
  | { readonly ok: true; readonly contents: RecoveryBlob }
  | { readonly ok: false; readonly reason: RecoveryBlobFailure };

/** The caller must still check the epoch, the roster hash and the hidden key against the account's chain. */
export function openRecoveryBlob(blob: string, userId: string, keys: RecoveryKeys): RecoveryBlobResult {
  const box = blobBox(blob);
  if (!box) return { ok: false, reason: 'shape' };
  const plain = orNull(() =>
    openBound(BLOB, { bind: blobBind(userId, keys.recPub), box, secretKey: keys.recSk }),
  );
  if (!plain) return { ok: false, reason: 'no-open' };
  try {
    const contents = readBlob(plain);
    const reason = blobFault(contents, userId, keys);
    if (reason) return { ok: false, reason };
    const { aikSk, hkSk } = contents;
    return { ok: true, contents: { ...contents, aikSk: new Uint8Array(aikSk), hkSk: new Uint8Array(hkSk) } };
  } catch (error) {
    const tooMany = error instanceof SecretError && error.message === TOO_MANY_LINKS;
    return { ok: false, reason: tooMany ? 'links' : 'mismatch' };
  } finally {
    wipe(plain);
  }
}

type BlobView = Omit<RecoveryBlob, 'aikSk' | 'hkSk'> & {
  readonly aikSk: Uint8Array;
  readonly hkSk: Uint8Array;
};

/** The secrets are views of `plain`; they are copied only once the blob is accepted. */
function readBlob(plain: Bytes): BlobView {
  const reader = new Reader(plain, 'bad-seal');
  demand(reader.u8() === BLOB_INNER_VERSION, 'bad-seal', 'version');
  const contents = {
    userId: reader.str(),
    ...readAnchorBlock(reader),
    aikSk: reader.view(SECRET_KEY_BYTES),
    hkSk: reader.view(SECRET_KEY_BYTES),
    epoch: reader.u32(),
    rosterHash: b64u(reader.take(32)),
  };
  reader.end();
  return contents;
}

function blobFault(blob: BlobView, userId: string, keys: RecoveryKeys): RecoveryBlobFailure | null {
  const { recPub, anchorAikPub } = blob;
  if (blob.userId !== userId || recPub !== keys.recPub) return 'mismatch';
  const expected = recoveryAnchor(keys.anchorKey, userId, anchorAikPub, recPub);
  if (!bytesEqual(fromB64(expected, 32, 'anchor'), fromB64(blob.anchor, 32, 'anchor'))) return 'anchor';
  const aikPub = walkLinks(userId, anchorAikPub, blob.links);
  if (aikPub === null) return 'links';
  return b64u(aikPubOf(blob.aikSk)) === aikPub ? null : 'aik';
}
