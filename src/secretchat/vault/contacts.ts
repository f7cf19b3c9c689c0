// Follows contacts' chains of rosters, and asks the person before trust in a contact grows.

import {
  type SafetyParty,
  safetyAhead,
  safetyNumber,
  safetyScanQr,
  safetyScanQrMatches,
} from '../../e2e/devices/safety';
import { demand, orNull } from '../../e2e/errors';
import { isKeyB64Shape } from '../../e2e/keys';
import { SECRET_PROVISION_TTL_MS } from '../../e2e/limits';
import { acceptPinChange, markPinVerified, pinAsk } from '../../e2e/roster/pin';
import { repinWalk } from '../../e2e/roster/repin';
import { applyRosterPage, openPageAhead } from '../../e2e/roster/rosterPage';
import type { CarriedPin, PageResult, RosterPage, RosterPin } from '../../e2e/roster/rosterTypes';
import { openAnyRoster } from '../../e2e/roster/rosterV2';
import { pinFor, savePin } from './contactPins';
import type { VaultCore } from './core';
import { certified, type SecretVaultRecord } from './record';
import type { RepinOutcome, ReverifyStep, ScanVerdict } from './types';

/**
 * What is known of a contact before the first walk, from another device or the account's own messages. Reads own
 * properties only, as ids come from outside.
 */
const seedOf = ({ seeds }: SecretVaultRecord, contactId: string): CarriedPin | undefined =>
  seeds && Object.hasOwn(seeds, contactId) ? seeds[contactId] : undefined;

/** While earlier messages may still tell which identity a contact had, none is trusted on first sight. */
export const seeding = ({ restoreSeed }: SecretVaultRecord, now: number): boolean =>
  restoreSeed?.until !== undefined && now < restoreSeed.until;

export async function contactHead(
  core: VaultCore,
  userId: string,
  contactId: string,
): Promise<{ readonly aikPub: string; readonly epoch?: number } | null> {
  const pin = await pinFor(core, userId, contactId);
  if (pin?.side) {
    const { aikPub, sinceEpoch } = pinAsk(pin);
    return aikPub ? { aikPub, ...(sinceEpoch && { epoch: sinceEpoch }) } : null;
  }
  if (pin)
    return pin.epoch > 0 && isKeyB64Shape(pin.aikPub) ? { aikPub: pin.aikPub, epoch: pin.epoch } : null;
  const record = await core.load(userId);
  const seed = record && seedOf(record, contactId);
  return seed ? { aikPub: seed.aikPub } : null;
}

export async function applyContactPage(
  core: VaultCore,
  userId: string,
  contactId: string,
  page: RosterPage,
): Promise<PageResult> {
  const record = await core.load(userId);
  demand(record !== null && contactId !== userId, 'bad-input', 'no vault for this account');
  const pin = await pinFor(core, userId, contactId);
  const seed = pin ? undefined : seedOf(record, contactId);
  if (!certified(record) || (!pin && !seed && seeding(record, core.now()))) {
    return { pin, events: [], needMore: false };
  }
  await openPageAhead(page, core.clock);
  const result = applyRosterPage(pin, page, core.now(), contactId, seed);
  if (result.pin) {
    // The pin is stored before its seed is dropped: if the app ends in between, the contact's known identity is kept.
    const others = Object.entries(record.seeds ?? {}).filter(([id]) => id !== contactId);
    await savePin(core, record, contactId, result.pin, seed ? { seeds: Object.fromEntries(others) } : {});
  }
  return result;
}

// Safety numbers.

type Parties = readonly [self: SafetyParty, contact: SafetyParty];

/** Null unless this device speaks for the account and the contact has an identity. */
async function partiesOf(
  core: VaultCore,
  record: SecretVaultRecord,
  { userId, aikPub }: SafetyParty,
): Promise<Parties | null> {
  if (!certified(record) || !isKeyB64Shape(aikPub)) return null;
  const parties: Parties = [
    { userId: record.userId, aikPub: record.ownPin.aikPub },
    { userId, aikPub },
  ];
  await safetyAhead(parties, core.clock);
  return parties;
}

async function safetyFor(
  core: VaultCore,
  record: SecretVaultRecord,
  contact: SafetyParty,
): Promise<readonly string[] | null> {
  const parties = await partiesOf(core, record, contact);
  return parties && safetyNumber(...parties);
}

/**
 * Null for a pin that a scan can't settle. A scan does settle a friend's new identity, just as comparing numbers does.
 */
async function scanParties(
  core: VaultCore,
  record: SecretVaultRecord | null,
  pin: RosterPin | null,
): Promise<Parties | null> {
  return record && pin && !pin.tampered ? partiesOf(core, record, pin) : null;
}

export async function safetyQr(core: VaultCore, userId: string, contactId: string): Promise<string | null> {
  const pin = await pinFor(core, userId, contactId);
  const parties = await scanParties(core, await core.load(userId), pin);
  return parties && safetyScanQr(...parties);
}

export async function verifyByScan(
  core: VaultCore,
  userId: string,
  contactId: string,
  scanned: string,
): Promise<ScanVerdict> {
  const record = await core.load(userId);
  const pin = await pinFor(core, userId, contactId);
  const parties = await scanParties(core, record, pin);
  if (!record || !pin || !parties || !safetyScanQrMatches(scanned, ...parties)) {
    return { result: 'mismatch', pin };
  }
  const safety = safetyNumber(...parties);
  if (!(await core.asks({ kind: 'verify', contactId, safety, scanned: true }))) {
    return { result: 'declined', pin };
  }
  const verified = markPinVerified(pin, true);
  await savePin(core, record, contactId, verified);
  return { result: 'verified', pin: verified };
}

// The person's decisions.

async function mutatePin(
  core: VaultCore,
  userId: string,
  contactId: string,
  kind: 'accept' | 'verify' | null,
  change: (pin: RosterPin) => RosterPin,
): Promise<RosterPin | null> {
  const record = await core.load(userId);
  const pin = await pinFor(core, userId, contactId);
  if (!certified(record) || !pin) return null;
  if (kind) {
    const safety = pin.tampered ? null : await safetyFor(core, record, pin);
    if (!safety) return null;
    const { pendingChange } = pin;
    const linked = kind === 'accept' && pendingChange ? { linked: pendingChange.linked } : {};
    if (!(await core.asks({ kind, contactId, safety, ...linked }))) return null;
  }
  const changed = change(pin);
  await savePin(core, record, contactId, changed);
  return changed;
}

export const acceptChange = (core: VaultCore, userId: string, contactId: string) =>
  mutatePin(core, userId, contactId, 'accept', acceptPinChange);

export const setVerified = (core: VaultCore, userId: string, contactId: string, verified: boolean) =>
  mutatePin(core, userId, contactId, verified ? 'verify' : null, (pin) => markPinVerified(pin, verified));

/** Whether the page begins the contact's chain anew. */
const startsChain = ({ entries }: RosterPage, contactId: string): boolean =>
  orNull(() => openAnyRoster(entries[0]!, contactId).roster.epoch === 1) ?? false;

export async function reverifyContact(
  core: VaultCore,
  userId: string,
  contactId: string,
  page: RosterPage,
): Promise<ReverifyStep> {
  const name = `${userId}\n${contactId}`;
  const before = core.repins.get(name);
  core.repins.delete(name);
  const refuse = (refused: RepinOutcome): ReverifyStep => ({ pin: null, needMore: false, refused });
  const record = await core.load(userId);
  const old = await pinFor(core, userId, contactId);
  const aikPub = page.current?.aikPub;
  if (!certified(record) || !old || !aikPub) return refuse('unsound');
  await openPageAhead(page, core.clock);
  const now = core.now();
  const goesOn =
    !startsChain(page, contactId) && before?.aikPub === aikPub && now - before.at <= SECRET_PROVISION_TTL_MS;
  const walked = repinWalk(old, page, now, aikPub, goesOn ? before.partial : undefined);
  const { pin, needMore } = walked;
  if (!pin) return refuse(walked.refused ?? 'unsound');
  if (needMore) {
    core.repins.set(name, { aikPub, partial: pin, at: goesOn ? before.at : now });
    return { pin: null, needMore: true, aikPub: pin.aikPub, epoch: pin.epoch };
  }
  const safety = await safetyFor(core, record, pin);
  if (!safety) return refuse('unsound');
  if (!(await core.asks({ kind: 'repin', contactId, safety }))) return refuse('declined');
  await savePin(core, record, contactId, pin);
  return { pin, needMore: false };
}
