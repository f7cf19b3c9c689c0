// The recovery key: shown once, never stored here, and on the account's roster once the person says that it is safe.
import { wipe } from '../../e2e/bytes';
import {
  buildRecoveryQr,
  deriveRecoveryKeys,
  encodeRecoveryCode,
  formatRecoveryCode,
  generateRecoveryKey,
  recoveryAnchor,
  zeroRecovery,
} from '../../e2e/devices/recovery';
import { SECRET_PROVISION_TTL_MS } from '../../e2e/limits';
import type { VaultCore } from './core';
import { publishV2, readNextKey, successorOn, withRefused } from './publish';
import { certified, disowned, type IdentityHolder, type SecretVaultRecord } from './record';
import type { RecoveryFate, RosterPublication } from './types';

const SHOWN_MAX_MS = 10 * SECRET_PROVISION_TTL_MS;

export function recoveryEnd(core: VaultCore, userId: string): void {
  wipe(core.pendingRk.get(userId)?.rk);
  core.pendingRk.delete(userId);
}

export async function recoveryBegin(
  core: VaultCore,
  userId: string,
): Promise<{ readonly code: string; readonly qr: string } | null> {
  const record = await core.load(userId);
  if (!certified(record) || !record.ownPin.v2 || disowned(record)) return null;
  recoveryEnd(core, userId);
  const rk = generateRecoveryKey();
  core.pendingRk.set(userId, { rk, at: core.now() });
  return { code: formatRecoveryCode(encodeRecoveryCode(rk)), qr: buildRecoveryQr(userId, rk) };
}

async function noteDoubt(
  core: VaultCore,
  userId: string,
  recoveryInDoubt: SecretVaultRecord['recoveryInDoubt'],
): Promise<void> {
  const record = await core.load(userId);
  if (record && record.recoveryInDoubt !== recoveryInDoubt) await core.save({ ...record, recoveryInDoubt });
}

export async function recoverySave(core: VaultCore, userId: string): Promise<RosterPublication | null> {
  const record = await core.load(userId);
  const pending = core.pendingRk.get(userId);
  if (!certified(record) || !record.ownPin.v2 || !pending) return null;
  const { aikPub, epoch, devices, v2 } = record.ownPin;
  const keys = deriveRecoveryKeys(pending.rk, userId);
  const { recPub, recAuthPub, anchorKey } = keys;
  let frame: RosterPublication | null = null;
  try {
    // Stored before the question: once the person says yes, they rely on the key, even if the app ends at that moment.
    await noteDoubt(core, userId, { recPub });
    if (!(await core.asks({ kind: 'recovery-save', replace: v2!.recovery !== null }))) return null;
    // The sheet may have been closed, or shown another key, while the question stood.
    if (core.pendingRk.get(userId) !== pending) return null;
    const now = core.now();
    if (now - pending.at > SHOWN_MAX_MS) {
      recoveryEnd(core, userId);
      return null;
    }
    const noted = (await core.load(userId)) as IdentityHolder;
    frame = await publishV2(core, noted, {
      devices,
      rotate: false,
      recovery: { recPub, recAuthPub, recAddedAt: now, recAddedEpoch: epoch + 1 },
      anchor: {
        recPub,
        anchorAikPub: aikPub,
        anchor: recoveryAnchor(anchorKey, userId, aikPub, recPub),
        links: [],
      },
    });
    return frame;
  } finally {
    // Nothing was signed, so the earlier note returns: another key may still be in doubt.
    if (!frame) await noteDoubt(core, userId, record.recoveryInDoubt);
    zeroRecovery(keys);
  }
}

export async function recoverySaved(core: VaultCore, userId: string): Promise<boolean> {
  const record = await core.load(userId);
  const pending = core.pendingRk.get(userId);
  if (!certified(record) || !pending) return false;
  const keys = deriveRecoveryKeys(pending.rk, userId);
  zeroRecovery(keys);
  const isSaved = record.ownPin.v2?.recovery?.recPub === keys.recPub;
  if (isSaved) await noteDoubt(core, userId, undefined);
  return isSaved;
}

/**
 * What became of the recovery key that was last to be saved; null when none is in doubt. Call it after a fresh sync of
 * the own roster. Makes sure that a key reported as not saved can't be saved later.
 */
export async function recoveryFate(core: VaultCore, userId: string): Promise<RecoveryFate | null> {
  const record = await core.load(userId);
  const { recPub, fate: known } = record?.recoveryInDoubt ?? {};
  if (!certified(record) || !recPub) return null;
  if (known) return known;
  const fate = record.ownPin.v2?.recovery?.recPub === recPub ? 'saved' : 'not-saved';
  const held = successorOn(record, record.ownPin);
  const isHeld = !!held && readNextKey(held.key)[1] === recPub;
  const settled = fate === 'not-saved' && isHeld ? withRefused(record) : record;
  await core.save({ ...settled, recoveryInDoubt: { recPub, fate } });
  return fate;
}

/** The person has read what became of the key. */
export const recoveryFateRead = (core: VaultCore, userId: string): Promise<void> =>
  noteDoubt(core, userId, undefined);

export async function recoveryRemove(core: VaultCore, userId: string): Promise<RosterPublication | null> {
  const record = await core.load(userId);
  if (!certified(record) || !record.ownPin.v2?.recovery) return null;
  if (!(await core.asks({ kind: 'recovery-remove' }))) return null;
  return publishV2(core, record, { devices: record.ownPin.devices, rotate: true, recovery: null });
}
