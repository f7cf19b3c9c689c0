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
import { certified, disowned } from './record';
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

export async function recoverySave(core: VaultCore, userId: string): Promise<RosterPublication | null> {
  const record = await core.load(userId);
  const pending = core.pendingRk.get(userId);
  if (!certified(record) || !record.ownPin.v2 || !pending) return null;
  const { aikPub, epoch, devices, v2 } = record.ownPin;
  if (!(await core.asks({ kind: 'recovery-save', replace: v2!.recovery !== null }))) return null;
  // The sheet may have been closed, or shown another key, while the question stood.
  if (core.pendingRk.get(userId) !== pending) return null;
  const now = core.now();
  if (now - pending.at > SHOWN_MAX_MS) {
    recoveryEnd(core, userId);
    return null;
  }
  const keys = deriveRecoveryKeys(pending.rk, userId);
  try {
    const { recPub, recAuthPub, anchorKey } = keys;
    const frame = await publishV2(core, record, {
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
    if (frame) core.recoveryInDoubt.set(userId, recPub);
    return frame;
  } finally {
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
  if (isSaved) core.recoveryInDoubt.delete(userId);
  return isSaved;
}

export async function recoveryFate(core: VaultCore, userId: string): Promise<RecoveryFate | null> {
  const record = await core.load(userId);
  const recPub = core.recoveryInDoubt.get(userId);
  if (!certified(record) || !recPub) return null;
  core.recoveryInDoubt.delete(userId);
  if (record.ownPin.v2?.recovery?.recPub === recPub) return 'saved';
  const held = successorOn(record, record.ownPin);
  if (held && readNextKey(held.key)[1] === recPub) await core.save(withRefused(record));
  return 'not-saved';
}

export async function recoveryRemove(core: VaultCore, userId: string): Promise<RosterPublication | null> {
  const record = await core.load(userId);
  if (!certified(record) || !record.ownPin.v2?.recovery) return null;
  if (!(await core.asks({ kind: 'recovery-remove' }))) return null;
  return publishV2(core, record, { devices: record.ownPin.devices, rotate: true, recovery: null });
}
