// Takes an account's secret chats off this phone.

import { orNull } from '../../e2e/errors';
import { SECRET_PROVISION_TTL_MS } from '../../e2e/limits';
import type { VaultCore } from './core';
import { endRun } from './linking/linkRun';
import { knewIdentity, soleDevice } from './record';
import { recoveryEnd } from './recovery';
import { restoreEnd } from './restore/restoreRun';
import { accountKey, pinKey } from './storeKeys';

async function agrees(core: VaultCore, userId: string): Promise<boolean> {
  const { leaveOk } = core;
  core.leaveOk = null;
  if (leaveOk?.userId === userId && core.now() - leaveOk.at <= SECRET_PROVISION_TTL_MS) return true;
  // A record that can't be read still exists, so the person is asked before it is deleted.
  const record = await core.load(userId).catch(() => undefined);
  if (record === null) return true;
  const sole = !!record && !!orNull(() => soleDevice(record));
  return core.asks({ kind: 'wipe', sole });
}

/** Asks first, unless the person has just agreed to leave. */
export async function wipe(core: VaultCore, userId: string): Promise<void> {
  if (!(await agrees(core, userId))) return;
  endRun(core);
  core.lastAdd = null;
  restoreEnd(core, userId);
  recoveryEnd(core, userId);
  for (const kept of [core.keychains, core.pendingJudge, core.lastOpenedRetained]) kept.delete(userId);
  const record = await core.load(userId).catch(() => null);
  if (record && knewIdentity(record)) await core.markHeld(userId).catch(() => {});
  // Secrets are deleted first: a pin that is left over tells nothing that others don't know.
  await core.store.delete(accountKey(userId));
  core.forgetSecrets();
  await Promise.allSettled(
    (record?.pinIds ?? []).map((contactId) => core.store.delete(pinKey(userId, contactId))),
  );
}
