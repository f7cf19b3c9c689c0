// Loads and stores the pins of contacts.
import { parseStoredPin } from '../../e2e/roster/pin';
import type { RosterPin } from '../../e2e/roster/rosterTypes';
import type { VaultCore } from './core';
import type { SecretVaultRecord } from './record';
import { pinKey } from './storeKeys';

/**
 * A stored pin that has disappeared counts as tampered with, never as missing: without a pin, the next identity would
 * be trusted.
 */
export async function pinFor(core: VaultCore, userId: string, contactId: string): Promise<RosterPin | null> {
  const text = await core.store.get(pinKey(userId, contactId));
  if (text !== null) return core.pinIn(text, contactId);
  const record = await core.load(userId).catch(() => null);
  return record?.pinIds.includes(contactId) ? parseStoredPin('', contactId, core.now()) : null;
}

/** Stores the pin first, then the record with its changes; returns the new record. */
export async function savePin(
  core: VaultCore,
  record: SecretVaultRecord,
  contactId: string,
  pin: RosterPin,
  changes: Partial<SecretVaultRecord> = {},
): Promise<SecretVaultRecord> {
  const { userId, pinIds } = record;
  await core.store.set(pinKey(userId, contactId), JSON.stringify(pin));
  const isNew = !pinIds.includes(contactId);
  if (!isNew && Object.keys(changes).length === 0) return record;
  const next = { ...record, ...changes, ...(isNew && { pinIds: [...pinIds, contactId] }) };
  await core.save(next);
  return next;
}
