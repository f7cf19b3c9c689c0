// After a restore, the account's own earlier messages tell which identity each contact had. Trusting whatever the
// server shows next would let it swap a contact's keys unnoticed.
import { fromB64 } from '../../../e2e/bytes';
import { orNull } from '../../../e2e/errors';
import { decodeHeaderB64 } from '../../../e2e/message/header';
import { verifyMessageHash } from '../../../e2e/message/messageKeys';
import type { RosterPin } from '../../../e2e/roster/rosterTypes';
import { pinFor } from '../contactPins';
import { seeding } from '../contacts';
import type { VaultCore } from '../core';
import { certified } from '../record';

export async function restoreSeedContext(
  core: VaultCore,
  userId: string,
): Promise<{ readonly pin: RosterPin; readonly until: number } | null> {
  const record = await core.load(userId);
  const { pin, until } = record?.restoreSeed ?? {};
  return certified(record) && pin && until !== undefined && seeding(record, core.now())
    ? { pin, until }
    : null;
}

interface OwnMessage {
  readonly header: string;
  readonly ctHash: string;
  readonly sig: string;
}

/** The header, when a device of the account that was not removed signed it. */
const headerSignedBy = ({ devices, removed }: RosterPin, { header: text, ctHash, sig }: OwnMessage) =>
  orNull(() => {
    const { header, bytes } = decodeHeaderB64(text);
    const { sdId } = header.from;
    const sender = devices.find((device) => device.sdId === sdId);
    if (!sender || removed.some((device) => device.sdId === sdId)) return null;
    const [edPub, hash] = [fromB64(sender.edPub, 32, 'edPub'), fromB64(ctHash, 32, 'ctHash')];
    return verifyMessageHash({ edPub, headerBytes: bytes, ctHash: hash, sig }) ? header : null;
  });

export async function seedContact(
  core: VaultCore,
  userId: string,
  contactId: string,
  message: OwnMessage,
): Promise<boolean> {
  const record = await core.load(userId);
  if (!certified(record) || !record.restoreSeed || !seeding(record, core.now())) return false;
  if (contactId === userId || (await pinFor(core, userId, contactId))) return false;
  const { restoreSeed } = record;
  const header = headerSignedBy(restoreSeed.pin, message);
  if (header?.from.userId !== userId || header.to.userId !== contactId) return false;
  const { seeded = {} } = restoreSeed;
  if (Object.hasOwn(seeded, contactId) && seeded[contactId]! >= header.sentAt) return false;
  const { aikPub, epoch, head } = header.to;
  const seed = {
    userId: contactId,
    aikPub,
    // Only a message with the hash of the contact's roster can tie the chain to that roster.
    epoch: head ? epoch : 0,
    rosterHash: head ?? '',
    verified: false,
    tampered: false,
    heldAiks: [],
  };
  await core.save({
    ...record,
    seeds: { ...record.seeds, [contactId]: seed },
    restoreSeed: { ...restoreSeed, seeded: { ...seeded, [contactId]: header.sentAt } },
  });
  return true;
}

export async function seedEnd(core: VaultCore, userId: string): Promise<void> {
  const record = await core.load(userId);
  if (record?.restoreSeed) await core.save({ ...record, restoreSeed: undefined });
}
