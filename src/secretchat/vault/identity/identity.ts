// This device's own keys, its claim on a connection, and the first identity of an account.
import { b64u } from '../../../e2e/bytes';
import { demand, SecretError } from '../../../e2e/errors';
import { aikPubOf, generateAik } from '../../../e2e/keys';
import { isSecretLabel, isSecretUserId, type SecretPlatform } from '../../../e2e/labels';
import { rosterDeviceOf } from '../../../e2e/roster/rosterDevice';
import type { SignedRoster } from '../../../e2e/roster/rosterTypes';
import { signRoster, ZERO_HASH_B64 } from '../../../e2e/roster/rosterV1';
import { signClaim } from '../../../e2e/roster/statements';
import type { VaultCore } from '../core';
import {
  awaitingListed,
  type DeviceSecrets,
  freshDeviceSecrets,
  holdsAik,
  keysOf,
  mayGiveUp,
  type PendingRequest,
  restorable,
  retirePending,
  type SecretVaultRecord,
} from '../record';
import type { IdentityPublication, SecretClaim } from '../types';

/** How long after a sign-up on this phone an identity may be made without asking. */
const SILENT_SETUP_WINDOW_MS = 15 * 60_000;

/** The server's session and the nonce that it gave for it. */
export interface Connection {
  readonly sessionId: string;
  readonly nonce: string;
}

export async function ensure(
  core: VaultCore,
  userId: string,
  label: string,
  platform: SecretPlatform,
): Promise<SecretVaultRecord> {
  demand(isSecretLabel(label), 'bad-input', 'label');
  const known = await core.load(userId);
  if (known) return known;
  const record: SecretVaultRecord = {
    v: 1,
    userId,
    ...freshDeviceSecrets(),
    label,
    platform,
    pinIds: [],
  };
  await core.save(record);
  return record;
}

export function claimFor(
  userId: string,
  secrets: DeviceSecrets,
  { sessionId, nonce }: Connection,
): SecretClaim {
  const { sdId, edSk } = keysOf(secrets);
  return { sdId, sig: signClaim(edSk, userId, sessionId, sdId, nonce) };
}

/** Proves to the server that this session speaks for the device. */
export async function claim(
  core: VaultCore,
  userId: string,
  connection: Connection,
): Promise<SecretClaim | null> {
  const record = await core.load(userId);
  return record && (holdsAik(record) || awaitingListed(record)) ? claimFor(userId, record, connection) : null;
}

/** The first roster of a new identity: this device alone. */
export function firstRoster(record: SecretVaultRecord, aikSk: Uint8Array, now: number): SignedRoster {
  const { userId, label, platform } = record;
  const devices = [rosterDeviceOf(keysOf(record), label, platform, now, 1)];
  const roster = { userId, aikPub: b64u(aikPubOf(aikSk)), epoch: 1, prevHash: ZERO_HASH_B64, devices };
  return signRoster(roster, aikSk);
}

export const forgetSignUps = (core: VaultCore): void => core.signedUpHere.clear();

/** The account was just signed up on this phone. */
export function noteSignUp(core: VaultCore, userId: string): void {
  if (isSecretUserId(userId)) core.signedUpHere.set(userId, core.now());
}

/** Whether the account was just created on this phone, which never knew an identity of it. */
async function mayCreateSilently(core: VaultCore, userId: string): Promise<boolean> {
  const at = core.signedUpHere.get(userId);
  core.signedUpHere.delete(userId);
  const isRecent = at !== undefined && core.now() - at <= SILENT_SETUP_WINDOW_MS;
  return isRecent && core.neverKnewIdentity(userId, await core.load(userId));
}

const askedFor = (record: SecretVaultRecord | null): PendingRequest | undefined =>
  record?.pendingKind === 'create' ? record.pendingRequest : undefined;

export async function createIdentity(
  core: VaultCore,
  userId: string,
  connection: Connection,
  { label, platform, silent = false }: { label: string; platform: SecretPlatform; silent?: boolean },
): Promise<IdentityPublication | null> {
  // Checked before any keys are made: somebody who never uses secret chats should have none stored.
  if (silent && !askedFor(await core.load(userId)) && !(await mayCreateSilently(core, userId))) return null;
  const record = await ensure(core, userId, label, platform);
  if (record.aikSk && !mayGiveUp(record)) throw new SecretError('bad-input', 'already holds an identity');
  if (restorable(record) >= 0) throw new SecretError('bad-input', 'displaced');
  const asked = askedFor(record);
  if (!silent) {
    // A server may deny an identity that this phone knows. Another one then replaces it, and friends see that.
    const isFirst = await core.neverKnewIdentity(userId, record);
    if (!(await core.asks(isFirst ? { kind: 'create' } : { kind: 'reset', certified: true }))) return null;
  }
  const claimSig = claimFor(userId, record, connection).sig;
  if (asked) return { roster: asked.roster, sig: asked.sig, claimSig };
  const aik = generateAik();
  const request = firstRoster(record, aik, core.now());
  await core.save({
    ...retirePending(record, core.now()),
    pendingAikSk: b64u(aik),
    pendingKind: 'create',
    pendingRequest: request,
  });
  aik.fill(0);
  return { ...request, claimSig };
}

/** The server refused the identity that this device asked for. */
export async function discardPending(core: VaultCore, userId: string): Promise<void> {
  const record = await core.load(userId);
  if (!record?.pendingAikSk) return;
  await core.save({ ...retirePending(record, core.now()), pendingLost: undefined });
}
