// A device may first see a contact after the contact's identity has changed, for example after a restore. To read older
// messages, it has to learn which identities the contact had before. The same is true of its own account, as whoever lets
// a device in tells it only of the last few.
import { orNull } from '../../e2e/errors';
import { SECRET_LINKS_MAX } from '../../e2e/limits';
import { pinHashAt, pinUsable, withEarlier } from '../../e2e/roster/pin';
import { openPageAhead } from '../../e2e/roster/rosterPage';
import type { RosterAsk, RosterPage, RosterPin } from '../../e2e/roster/rosterTypes';
import { openAnyRoster } from '../../e2e/roster/rosterV2';
import { backOver, inboundOf, startOf, stepBack } from './backWalk';
import { pinFor, savePin } from './contactPins';
import type { VaultCore } from './core';
import { certified } from './record';

/** The first step back, from the very roster with which the pinned chain began. */
function leave(pin: RosterPin, page: RosterPage) {
  const first = orNull(() => openAnyRoster(page.entries[0]!, pin.userId));
  if (!first || first.hash !== pinHashAt(pin, pin.aikPub, 1)) return null;
  const start = startOf(first);
  const inbound = inboundOf(page, pin.aikPub, start);
  return inbound ? backOver(inbound, start) : null;
}

/**
 * Walks back over the earlier identities of a contact or of the own account, page by page; without a page, begins, or goes
 * on where the connection broke. Returns what to request next, or null when the walk is over. Only a pin that is trusted
 * now can vouch for what came before it. Walks are repeated until one has reached the end: what the pin remembers doesn't
 * tell whether it lacks an identity.
 */
export async function contactPast(
  core: VaultCore,
  userId: string,
  contactId: string,
  page?: RosterPage,
): Promise<RosterAsk | null> {
  const record = await core.load(userId);
  const isOwn = contactId === userId;
  const pin = isOwn ? record?.ownPin : await pinFor(core, userId, contactId);
  if (!certified(record) || !pinUsable(pin) || !pin.v2?.start) return null;
  const name = `${userId}\n${contactId}\n${pin.aikPub}`;
  const last = core.backWalks.get(name);
  if (!page) return pin.pastLearned ? null : (last?.ask ?? { aikPub: pin.aikPub });
  core.backWalks.delete(name);
  await openPageAhead(page, core.clock);
  const step = last ? stepBack(last, page, contactId, pin.heldRosters) : leave(pin, page);
  if (step && 'ask' in step) {
    core.backWalks.set(name, step);
    return step.ask;
  }
  if (step?.held.length) {
    const known = withEarlier(pin, step.held.toReversed());
    const isOver = step.complete || step.held.length === SECRET_LINKS_MAX;
    const grown: RosterPin = isOver ? { ...known, pastLearned: true } : known;
    await (isOwn ? core.save({ ...record, ownPin: grown }) : savePin(core, record, contactId, grown));
  }
  return null;
}
