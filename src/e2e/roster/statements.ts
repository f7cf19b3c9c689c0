// Small signed statements: a device claims its id on a connection, an old identity vouches for a new one, and
// an identity vetoes a reset or asks after one. Signing throws on bad input; verifying answers false.
import { type Bytes, b64u, concat, fromB64, lp, u64be } from '../bytes';
import { demand, orNull } from '../errors';
import { aikPubOf, SECRET_SIG_BYTES, signCtx, verifyCtx } from '../keys';
import { isSecretUserId } from '../labels';
import { SECRET_RESET_ID_MAX, SECRET_SDID_BYTES } from '../limits';

export const CTX_CLAIM = 'pq-sd-claim-v1';
export const CTX_RESET = 'pq-reset-v1';
export const CTX_VETO = 'pq-reset-veto-v1';
export const CTX_RESET_CHECK = 'pq-reset-check-v1';

export const verifyStatement = (pub: string, sig: string, label: string, statement: () => Bytes): boolean =>
  orNull(() =>
    verifyCtx(fromB64(pub, 32, 'pub'), fromB64(sig, SECRET_SIG_BYTES, 'sig'), label, statement()),
  ) ?? false;

/** `nonce` is the server's, for this connection. */
export function claimBytes(userId: string, sessionId: string, sdId: string, nonce: string): Bytes {
  demand(isSecretUserId(userId) && isSecretUserId(sessionId), 'bad-input', 'claim ids');
  return concat(
    lp(userId),
    lp(sessionId),
    fromB64(sdId, SECRET_SDID_BYTES, 'sdId'),
    fromB64(nonce, 32, 'nonce'),
  );
}

export const signClaim = (
  edSk: Uint8Array,
  userId: string,
  sessionId: string,
  sdId: string,
  nonce: string,
): string => b64u(signCtx(edSk, CTX_CLAIM, claimBytes(userId, sessionId, sdId, nonce)));

export const verifyClaim = (
  edPub: string,
  sig: string,
  userId: string,
  sessionId: string,
  sdId: string,
  nonce: string,
): boolean => verifyStatement(edPub, sig, CTX_CLAIM, () => claimBytes(userId, sessionId, sdId, nonce));

export function resetLinkBytes(
  userId: string,
  oldAikPub: string,
  newAikPub: string,
  newRosterHash: string,
): Bytes {
  demand(isSecretUserId(userId), 'bad-input', 'userId');
  return concat(
    lp(userId),
    fromB64(oldAikPub, 32, 'oldAikPub'),
    fromB64(newAikPub, 32, 'newAikPub'),
    fromB64(newRosterHash, 32, 'newRosterHash'),
  );
}

/** The signer can only name its own key as the old one. */
export function signResetLink(
  oldAik: Uint8Array,
  userId: string,
  newAikPub: string,
  newRosterHash: string,
): string {
  const oldAikPub = b64u(aikPubOf(oldAik));
  return b64u(signCtx(oldAik, CTX_RESET, resetLinkBytes(userId, oldAikPub, newAikPub, newRosterHash)));
}

export const verifyResetLink = (
  sig: string,
  userId: string,
  oldAikPub: string,
  newAikPub: string,
  newRosterHash: string,
): boolean =>
  verifyStatement(oldAikPub, sig, CTX_RESET, () =>
    resetLinkBytes(userId, oldAikPub, newAikPub, newRosterHash),
  );

const RESET_ID = new RegExp(`^[A-Za-z0-9_-]{1,${SECRET_RESET_ID_MAX}}$`);

export const isResetId = (value: unknown): value is string =>
  typeof value === 'string' && RESET_ID.test(value);

export function vetoBytes(userId: string, resetId: string): Bytes {
  demand(isSecretUserId(userId) && isResetId(resetId), 'bad-input', 'veto ids');
  return concat(lp(userId), lp(resetId));
}

export const signVeto = (aik: Uint8Array, userId: string, resetId: string): string =>
  b64u(signCtx(aik, CTX_VETO, vetoBytes(userId, resetId)));

export const verifyVeto = (aikPub: string, sig: string, userId: string, resetId: string): boolean =>
  verifyStatement(aikPub, sig, CTX_VETO, () => vetoBytes(userId, resetId));

export function resetCheckBytes(userId: string, at: number): Bytes {
  demand(isSecretUserId(userId), 'bad-input', 'userId');
  return concat(lp(userId), u64be(at));
}

export const signResetCheck = (aik: Uint8Array, userId: string, at: number): string =>
  b64u(signCtx(aik, CTX_RESET_CHECK, resetCheckBytes(userId, at)));

export const verifyResetCheck = (aikPub: string, sig: string, userId: string, at: number): boolean =>
  verifyStatement(aikPub, sig, CTX_RESET_CHECK, () => resetCheckBytes(userId, at));
