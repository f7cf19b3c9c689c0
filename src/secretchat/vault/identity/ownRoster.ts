// The account's own chain of rosters as this device follows it, and the devices that were added to it unseen.
import { openPageAhead } from '../../../e2e/roster/rosterPage';
import type { RosterDevice, RosterPage } from '../../../e2e/roster/rosterTypes';
import type { VaultCore } from '../core';
import {
  aikPub,
  awaitingListed,
  certified,
  type IdentityHolder,
  joined,
  listsIn,
  restorable,
  type SecretVaultRecord,
  sdIdOf,
} from '../record';
import type { AddedDevice, ChainHead, OwnPageResult } from '../types';
import { idsOf } from './ownChain';
import { OwnPageWalk } from './ownPageWalk';

const ACK_IDS_MAX = 32;
const SDID_TEXT_MAX = 64;

type AlertAck = NonNullable<SecretVaultRecord['alertAck']>;

function walkBeganCertified(record: SecretVaultRecord | null, { current }: RosterPage): boolean {
  if (!record) return false;
  if (certified(record) || record.walkFromCertified || awaitingListed(record)) return true;
  const aside = record.retired?.[restorable(record)];
  return !!aside?.pin && listsIn(aside.pin, aside) && aikPub(aside.aikSk) === current?.aikPub;
}

const ackFrom = ({ ownPin: { aikPub, epoch } }: IdentityHolder): AlertAck => ({ aikPub, epoch, sdIds: [] });

/** The devices that were added unseen, and about which the person has yet to answer. */
function unanswered(record: SecretVaultRecord): readonly RosterDevice[] {
  const { alertAck, ownPin, heldOwnPin } = record;
  const pin = [ownPin, heldOwnPin].find((known) => known && known.aikPub === alertAck?.aikPub);
  if (!alertAck || !pin) return [];
  const answered = new Set([sdIdOf(record), ...alertAck.sdIds]);
  return pin.devices.filter(({ sdId, addedEpoch }) => addedEpoch > alertAck.epoch && !answered.has(sdId));
}

/**
 * The devices that need no answer under an identity that is new to this device; null when none is. New keys settle no
 * question: only those devices are known that were known before. A device that has just joined takes all for known.
 */
function knownAtFirst(
  after: SecretVaultRecord,
  before: SecretVaultRecord,
  wasCertified: boolean,
): AlertAck | null {
  const isIn = certified(after) || awaitingListed(after);
  if (!isIn || after.alertAck?.aikPub === after.ownPin.aikPub) return null;
  const { ownPin, heldOwnPin = ownPin, alertAck } = before;
  const open = unanswered(before).map(({ sdId }) => sdId);
  const known = [...idsOf(heldOwnPin), ...(alertAck?.sdIds ?? [])].filter((sdId) => !open.includes(sdId));
  const sdIds = idsOf(after.ownPin).filter((sdId) => !wasCertified || known.includes(sdId));
  return { aikPub: after.ownPin.aikPub, epoch: 0, sdIds };
}

export async function applyOwnPage(
  core: VaultCore,
  userId: string,
  page: RosterPage,
): Promise<OwnPageResult> {
  await openPageAhead(page, core.clock);
  const before = await core.load(userId);
  const wasCertified = walkBeganCertified(before, page);
  if (!before) {
    // The account has an identity that this phone never saw, so the phone must not make another one silently.
    if (page.current && page.userId === userId) await core.markHeld(userId).catch(() => {});
    return { events: [], needMore: false, decertified: false, state: { kind: 'none' }, wasCertified };
  }
  const step = await new OwnPageWalk(core, before, page).run();
  const goesOn = wasCertified && step.needMore && !step.decertified;
  await noteWalk(core, before, wasCertified, goesOn).catch(() => {});
  return { ...step, wasCertified };
}

async function noteWalk(
  core: VaultCore,
  before: SecretVaultRecord,
  wasCertified: boolean,
  goesOn: boolean,
): Promise<void> {
  const after = await core.load(before.userId);
  if (!after) return;
  const alertAck = knownAtFirst(after, before, wasCertified);
  if (!!after.walkFromCertified === goesOn && !alertAck) return;
  await core.save({
    ...after,
    walkFromCertified: goesOn || undefined,
    ...(alertAck && { alertAck }),
  });
}

/** The head from which to request the account's own chain; null requests all of it. */
export async function ownHead(core: VaultCore, userId: string): Promise<ChainHead | null> {
  const record = await core.load(userId);
  if (!record) return null;
  const aside = record.retired?.[restorable(record)];
  if (aside && aside.ask !== false) {
    if (aside.pin && aside.pin.epoch > 0) return { aikPub: aside.pin.aikPub, epoch: aside.pin.epoch };
    if (!aside.pin && aside.ownCarried) return { aikPub: aside.ownCarried.aikPub, epoch: 0 };
  }
  const { ownPin } = record;
  return ownPin && ownPin.epoch > 0 ? { aikPub: ownPin.aikPub, epoch: ownPin.epoch } : null;
}

export function acked(record: IdentityHolder, sdId: string): IdentityHolder {
  const { ownPin, alertAck } = record;
  const base = alertAck?.aikPub === ownPin.aikPub ? alertAck : ackFrom(record);
  const addedIn = new Map(ownPin.devices.map((device) => [device.sdId, device.addedEpoch]));
  const removed = new Set(ownPin.removed.map((device) => device.sdId));
  const counts = (id: string) => !removed.has(id) && (addedIn.get(id) ?? base.epoch + 1) > base.epoch;
  return {
    ...record,
    alertAck: {
      ...base,
      sdIds: joined(base.sdIds, [sdId], Number.MAX_SAFE_INTEGER).filter(counts).slice(-ACK_IDS_MAX),
    },
  };
}

export async function unansweredAdded(core: VaultCore, userId: string): Promise<readonly AddedDevice[]> {
  const record = await core.load(userId);
  if (!certified(record)) return [];
  return unanswered(record).map(({ sdId, label, platform, addedAt }) => ({ sdId, label, platform, addedAt }));
}

export async function ackAdded(core: VaultCore, userId: string, sdId: string): Promise<void> {
  if (typeof sdId !== 'string' || sdId.length > SDID_TEXT_MAX) return;
  const record = await core.load(userId);
  if (certified(record)) await core.save(acked(record, sdId));
}
