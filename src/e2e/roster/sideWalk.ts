// When a contact resets, the old identity can vouch for the new one with a signed link. A side walk follows such
// links, hop by hop, to the contact's current identity, and asks the person nothing. Until it arrives, the pin
// keeps the old identity.
import {
  addHeld,
  askAfter,
  everHkIds,
  heldRosterOf,
  pinOf,
  pinUsable,
  rememberRosters,
  without,
} from './pin';
import type {
  CurrentHead,
  OpenedRosterV2,
  PageResult,
  RosterEvent,
  RosterPage,
  RosterPin,
  SideWalk,
} from './rosterTypes';
import { checkLinkedStart } from './rosterV2';
import { headV2, openLinkedStart, reasonOf, tamper, wait, walk } from './rosterWalk';
import { verifyResetLink } from './statements';

type Walking = RosterPin & { readonly side: SideWalk };

export const withoutSide = (pin: RosterPin): RosterPin => without(pin, 'side');

/** The side walk that a page's links allow; null when they don't lead from this pin to the current identity. */
export function sideWalkFrom(
  pin: RosterPin,
  page: RosterPage,
  current: CurrentHead,
  now: number,
): SideWalk | null {
  const links = page.links ?? [];
  const leadsOn = links.every((link, i) => link.fromAikPub === (links[i - 1]?.toAikPub ?? pin.aikPub));
  const usable =
    pinUsable(pin) &&
    pin.v2 !== undefined &&
    links.at(-1)?.toAikPub === current.aikPub &&
    leadsOn &&
    !links.some((link) => link.toAikPub === pin.aikPub) &&
    !pin.heldAiks.some((held) => held.aikPub === current.aikPub);
  return usable ? { links, hop: 0, held: [], dropped: [], at: now } : null;
}

// How a step ends.

const withSide = (pin: RosterPin, side: SideWalk): Walking => ({ ...pin, side });

/** Ends the step with a request for the rest of `from`'s chain; at epoch 0, for all of it. */
const askMore = (
  pin: RosterPin,
  from: Pick<RosterPin, 'aikPub' | 'epoch'>,
  events: readonly RosterEvent[] = [],
): PageResult => ({ pin, events, needMore: true, ask: askAfter(from) });

/** Ends a walk that can't reach the current identity. The ordinary way follows, in which the person decides. */
function endWalk(pin: Walking): PageResult {
  const { chain: _chain, needPrev: _needPrev, ...side } = pin.side;
  if (!side.passed?.length) return { pin: withoutSide(pin), events: [], needMore: true, ask: {} };
  const ended = withSide(pin, { ...side, ended: true });
  return side.restarted ? { pin: ended, events: [], needMore: true, ask: {} } : askMore(ended, pin);
}

function completeWalk(
  pin: Walking,
  chain: RosterPin,
  events: readonly RosterEvent[],
  now: number,
): PageResult {
  const { aikPub: fromAikPub, userId, pinnedAt, side } = pin;
  const arrived: RosterPin = {
    ...without(chain, 'side', 'partial', 'floor'),
    userId,
    pinnedAt,
    seenAt: now,
    heldAiks: rememberRosters(pin.heldAiks, side.held),
    heldRosters: addHeld(pin.heldRosters, side.held),
    pastLearned: pin.pastLearned,
    verified: false,
    vouched: { fromAikPub, at: now },
  };
  return wait(arrived, [...events, { kind: 'reset', fromAikPub, linked: true, quiet: true }]);
}

// The steps.

/** Whether the pin is on a side walk that can still move. */
const isWalking = (pin: RosterPin): pin is Walking =>
  pin.side?.links[pin.side.hop] !== undefined && !pin.tampered && !pin.pendingChange;

/** The roster with which the hop's target continues the identity before it, if a valid link says so. */
function linkedStartOf(pin: Walking, previous: RosterPin, page: RosterPage): OpenedRosterV2 | null {
  const start = openLinkedStart(page.entries[0]!, pin.userId);
  const { fromAikPub, toAikPub, link } = pin.side.links[pin.side.hop]!;
  const continues =
    start?.roster.aikPub === toAikPub &&
    fromAikPub === previous.aikPub &&
    previous.v2 !== undefined &&
    verifyResetLink(link, pin.userId, fromAikPub, toAikPub, start.hash);
  return continues ? start : null;
}

/** Moves the walk onto the chain of the hop's target, whose start has been checked. */
function enterChain(pin: Walking, previous: RosterPin, start: OpenedRosterV2, now: number): Walking {
  const { needPrev: _needPrev, ...side } = pin.side;
  const keptIds = new Set(start.roster.devices.map((device) => device.sdId));
  const held = [...side.held, heldRosterOf(previous, keptIds, true)];
  const left = previous.devices.map((device) => device.sdId).filter((sdId) => !keptIds.has(sdId));
  return withSide(pin, {
    ...side,
    held,
    passed: [...new Set([...(side.passed ?? []), previous.aikPub])],
    ...(side.hop === 0 && {
      dropped: [...new Set([...side.dropped, ...left])],
      startHkPub: side.startHkPub ?? start.roster.hk!.hkPub,
    }),
    chain: { ...pinOf(start, pin.userId, now), heldRosters: addHeld(pin.heldRosters, held) },
  });
}

/** Applies a page of the identity that the walk is heading for; null for any other page. */
export function sideStep(pin: RosterPin, page: RosterPage, now: number): PageResult | null {
  const { current, chainAikPub, entries } = page;
  if (!current || !isWalking(pin)) return null;
  const target = pin.side.links[pin.side.hop]!.toAikPub;
  if ((chainAikPub ?? current.aikPub) !== target) return null;
  try {
    if (pin.side.chain) return walkHop(pin, pin.side.chain, entries, page, current, now);
    if (entries.length === 0) return wait(pin);
    const previous = pin.side.prev ?? pin;
    const start = linkedStartOf(pin, previous, page);
    if (!start) return endWalk(pin);
    const { prevHash } = start.roster;
    if (prevHash !== previous.rosterHash) {
      if (Object.values(previous.hashes ?? {}).includes(prevHash)) return tamper(pin, 'rollback', now);
      if (pin.side.needPrev === previous.epoch) return wait(pin);
      return askMore(withSide(pin, { ...pin.side, needPrev: previous.epoch }), previous);
    }
    const head = { roster: headV2(previous), hash: previous.rosterHash };
    checkLinkedStart(start.roster, head, everHkIds(pin));
    const entered = enterChain(pin, previous, start, now);
    return walkHop(entered, entered.side.chain!, entries.slice(1), page, current, now);
  } catch {
    return tamper(pin, 'bad-chain', now);
  }
}

function walkHop(
  pin: Walking,
  from: RosterPin,
  entries: RosterPage['entries'],
  { more, chainAikPub }: RosterPage,
  current: CurrentHead,
  now: number,
): PageResult {
  const events: RosterEvent[] = [];
  const chain = walk(from, entries, pin.userId, events);
  const moved = withSide(pin, { ...pin.side, chain });
  const next = pin.side.links[pin.side.hop + 1];
  if (chainAikPub !== undefined) {
    if (more) return askMore(moved, chain, events);
    if (!next) return endWalk(moved);
    const { chain: _chain, ...side } = moved.side;
    const onward = withSide(pin, { ...side, hop: side.hop + 1, prev: chain });
    return askMore(onward, { aikPub: next.toAikPub, epoch: 0 }, events);
  }
  if (chain.epoch > current.epoch) return tamper(pin, 'bad-chain', now);
  if (chain.epoch < current.epoch) return more ? askMore(moved, chain, events) : wait(moved, events);
  if (chain.rosterHash !== current.hash) return wait(moved, events);
  return next ? endWalk(moved) : completeWalk(moved, chain, events, now);
}

/**
 * Applies a page that brings the previous identity up to the head that a linked start named; null for any other page.
 */
export function prevStep(pin: RosterPin, page: RosterPage, now: number): PageResult | null {
  const { current, chainAikPub, entries, more } = page;
  if (!current || !isWalking(pin)) return null;
  const { needPrev, chain, prev, hop, links, passed = [] } = pin.side;
  const previous = prev ?? pin;
  const expected = !chain && needPrev !== undefined && !passed.includes(previous.aikPub);
  if (!expected || chainAikPub !== previous.aikPub || current.aikPub === previous.aikPub) return null;
  const events: RosterEvent[] = [];
  let grown: RosterPin;
  try {
    grown = walk(previous, entries, pin.userId, events);
  } catch (error) {
    return tamper(pin, reasonOf(error), now, !prev);
  }
  const moved = grown.epoch !== previous.epoch;
  if (!moved) return more ? tamper(pin, 'no-chain', now) : wait(pin, events);
  const { needPrev: _needPrev, ...side } = pin.side;
  const settled = prev ? withSide(pin, { ...side, prev: grown }) : withSide(grown, side);
  if (!more) return askMore(settled, { aikPub: links[hop]!.toAikPub, epoch: 0 }, events);
  return askMore(withSide(settled, { ...settled.side, needPrev: grown.epoch }), grown, events);
}
