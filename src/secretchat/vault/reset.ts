// Starts the account's secret chats fresh, and signs this device's veto against a reset that somebody else requested.
import { b64u, wipe } from '../../e2e/bytes';
import { SecretError } from '../../e2e/errors';
import { aikPubOf, generateAik } from '../../e2e/keys';
import type { SecretPlatform } from '../../e2e/labels';
import { signResetCheck, signResetLink, signVeto } from '../../e2e/roster/statements';
import type { VaultCore } from './core';
import { type Connection, claimFor, ensure, firstRoster } from './identity/identity';
import { hashOf } from './publish';
import {
  aikPub,
  holdsAik,
  requestLists,
  restorable,
  retirePending,
  type SecretVaultRecord,
  sdIdOf,
  secretBytes,
} from './record';
import type { NewIdentity } from './types';

/** Uses the account's identity key and wipes the copy. */
function withAik<T>({ aikSk }: { readonly aikSk: string }, use: (aik: Uint8Array) => T): T {
  const aik = secretBytes(aikSk);
  try {
    return use(aik);
  } finally {
    wipe(aik);
  }
}

function newIdentity(core: VaultCore, record: SecretVaultRecord): SecretVaultRecord {
  const aik = generateAik();
  try {
    const signed = firstRoster(record, aik, core.now());
    const newPub = b64u(aikPubOf(aik));
    const link = holdsAik(record)
      ? withAik(record, (old) => signResetLink(old, record.userId, newPub, hashOf(signed)))
      : undefined;
    return {
      ...retirePending(record, core.now()),
      pendingAikSk: b64u(aik),
      pendingKind: 'reset',
      pendingRequest: { ...signed, ...(link && { link }) },
    };
  } finally {
    wipe(aik);
  }
}

/** Throws "displaced" when this device keeps an older identity that may return. */
export async function resetIdentity(
  core: VaultCore,
  userId: string,
  connection: Connection,
  label: string,
  platform: SecretPlatform,
): Promise<NewIdentity | null> {
  const record = await ensure(core, userId, label, platform);
  const isHolder = holdsAik(record);
  if (!isHolder && restorable(record) >= 0) throw new SecretError('bad-input', 'displaced');
  if (!(await core.asks({ kind: 'reset', certified: isHolder }))) return null;
  const signedFor = ({ pendingRequest, pendingAikSk }: SecretVaultRecord): NewIdentity => ({
    ...pendingRequest!,
    aikPub: aikPub(pendingAikSk)!,
    claimSig: claimFor(userId, record, connection).sig,
  });
  const { pendingKind, pendingRequest } = record;
  // An earlier version of the app let disowned keys vouch for nothing.
  const isWhole = !!pendingRequest?.link || !isHolder;
  if (pendingKind === 'reset' && pendingRequest && isWhole && requestLists(record, sdIdOf(record))) {
    return signedFor(record);
  }
  const next = newIdentity(core, record);
  await core.save(next);
  return signedFor(next);
}

/** The server lets the fresh start wait that this device has asked for; null once the person knows what became of it. */
export async function noteFreshStart(core: VaultCore, userId: string, landsAt: number | null): Promise<void> {
  const record = await core.load(userId);
  if (!record) return;
  const asked = aikPub(record.pendingAikSk);
  if (landsAt !== null && asked) await core.save({ ...record, freshStart: { aikPub: asked, landsAt } });
  if (landsAt === null && record.freshStart) {
    await core.save({ ...retirePending(record, core.now()), freshStart: undefined });
  }
}

export async function vetoSig(core: VaultCore, userId: string, resetId: string): Promise<string | null> {
  const record = await core.load(userId);
  return holdsAik(record) ? withAik(record, (aik) => signVeto(aik, userId, resetId)) : null;
}

export async function resetCheckSig(
  core: VaultCore,
  userId: string,
  at: number,
): Promise<{ readonly aikPub: string; readonly sig: string } | null> {
  const record = await core.load(userId);
  if (!holdsAik(record)) return null;
  return {
    aikPub: aikPub(record.aikSk)!,
    sig: withAik(record, (aik) => signResetCheck(aik, userId, at)),
  };
}
