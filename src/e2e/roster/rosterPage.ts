// Applies a page of rosters from the untrusted server to the account's pin: the pin moves on, a change of identity
// waits until the person accepts it, and contradictions mark the pin as tampered with.
import { isWholeNumber } from '../bytes';
import { demand } from '../errors';
import { inStretches, type Pacing } from '../inStretches';
import { isSecretUserId } from '../labels';
import { SECRET_CHAIN_PAGE } from '../limits';
import {
  addHeld,
  askAfter,
  everHkIds,
  heldRosterOf,
  isIdentity,
  isLinkList,
  leftBefore,
  remember,
  trustedRosters,
  wasSetBack,
} from './pin';
import type {
  CarriedPin,
  CurrentHead,
  PageResult,
  RosterEvent,
  RosterPage,
  RosterPin,
  SignedRoster,
} from './rosterTypes';
import { checkLinkedStart, hkIdOf, openAnyRoster, openingSteps } from './rosterV2';
import {
  carriedOnto,
  finish,
  headV2,
  openLinkedStart,
  passFloor,
  pinFromCarried,
  pinFromStart,
  reasonOf,
  tamper,
  wait,
  walk,
} from './rosterWalk';
import { prevStep, sideStep, sideWalkFrom, withoutSide } from './sideWalk';
import { verifyResetLink } from './statements';

interface Knowledge {
  readonly pin: RosterPin;
  /** The pin was carried here from another device and has walked nothing yet. */
  readonly fresh: boolean;
}

interface PageOptions {
  /** Lets the pin follow signed reset links without asking. The account's own pin never does. */
  readonly quiet?: boolean;
}

// Opening ahead.

function* stepsAhead({ entries }: RosterPage): Generator<void> {
  if (!Array.isArray(entries)) return;
  for (const entry of entries.slice(0, SECRET_CHAIN_PAGE)) yield* openingSteps(entry);
}

/**
 * Does the costly part of a page in short stretches, with time for other tasks between them. Apply the very same page
 * object after that: the opened rosters are cached for it.
 */
export const openPageAhead = (page: RosterPage, clock: Pacing): Promise<void> =>
  inStretches(stepsAhead(page), clock);

// What a page proves.

/** Whether the page itself holds a second roster that the identity signed for the pinned epoch. */
export const signedOtherAt = ({ entries }: RosterPage, pin: RosterPin): boolean =>
  entries.some((entry) => {
    try {
      const { roster, hash } = openAnyRoster(entry, pin.userId);
      return roster.aikPub === pin.aikPub && roster.epoch === pin.epoch && hash !== pin.rosterHash;
    } catch {
      return false;
    }
  });

/** Whether the first roster of a new identity continues the pinned one from the head that the pin holds. */
export function checkOwnLinkedStart(
  pin: RosterPin,
  signed: SignedRoster,
): 'ok' | 'bad' | 'rollback' | 'unknown' {
  try {
    const start = openLinkedStart(signed, pin.userId);
    if (!start) return 'bad';
    const { prevHash } = start.roster;
    if (prevHash !== pin.rosterHash) {
      return Object.values(pin.hashes ?? {}).includes(prevHash) ? 'rollback' : 'unknown';
    }
    checkLinkedStart(start.roster, { roster: headV2(pin), hash: pin.rosterHash }, everHkIds(pin));
    return 'ok';
  } catch {
    return 'bad';
  }
}

// The pages.

const isText = (value: unknown): boolean => typeof value === 'string';

/** Checks the page's shape only; each roster is judged when it is opened. */
const isPage = ({ entries, links, current, chainAikPub }: RosterPage): boolean =>
  Array.isArray(entries) &&
  entries.length <= SECRET_CHAIN_PAGE &&
  (links === undefined || isLinkList(links)) &&
  (!current ||
    (isIdentity(current.aikPub) &&
      isText(current.hash) &&
      isWholeNumber(current.epoch, 1, Number.MAX_SAFE_INTEGER))) &&
  (chainAikPub === undefined || isText(chainAikPub));

/** Throws only for a bad `userId`. Any fault of the page is the server's doing, and marks the pin. */
export function applyRosterPage(
  pin: RosterPin | null,
  page: RosterPage,
  now: number,
  userId: string,
  carried?: CarriedPin,
  { quiet = true }: PageOptions = {},
): PageResult {
  demand(isSecretUserId(userId), 'bad-input', 'expected userId');
  if (page.userId !== userId || (pin && pin.userId !== userId) || !isPage(page)) {
    return tamper(pin, 'bad-chain', now);
  }
  const fresh = !pin && carried?.userId === userId;
  const known = fresh ? pinFromCarried(carried, now) : pin;
  const { current, chainAikPub } = page;
  if (!current) {
    return known ? tamper(known, 'no-identity', now) : wait(null, [{ kind: 'no-identity' }]);
  }
  const stepped = quiet && known?.side ? walkSideways(known, page, current, now) : null;
  if (stepped && 'events' in stepped) return stepped;
  const working = stepped ?? (known && withoutSide(known));
  if (chainAikPub !== undefined) {
    const isAway = working && chainAikPub === working.aikPub && current.aikPub !== working.aikPub;
    return isAway ? awayPage({ pin: working, fresh }, page, current, now, quiet) : wait(pin);
  }
  if (working && !fresh && current.aikPub === working.aikPub) return samePage(working, page, current, now);
  return newPage(working && { pin: working, fresh }, page, current, now, userId);
}

/** Applies a page of the pinned identity, which is still the account's current one. */
function samePage(pin: RosterPin, page: RosterPage, current: CurrentHead, now: number): PageResult {
  if (current.epoch < pin.epoch) return tamper(pin, 'rollback', now);
  if (current.epoch === pin.epoch) {
    if (current.hash !== pin.rosterHash) return tamper(pin, 'fork', now, signedOtherAt(page, pin));
    return finish(pin, current, false, [], now);
  }
  if (page.entries.length === 0) return tamper(pin, 'no-chain', now);
  const events: RosterEvent[] = [];
  try {
    const walked = walk(pin, page.entries, pin.userId, events);
    if (page.more && walked.epoch === pin.epoch) return tamper(pin, 'no-chain', now);
    return finish(walked, current, page.more, events, now);
  } catch (error) {
    return tamper(pin, reasonOf(error), now, true);
  }
}

/**
 * Applies a page of an identity that this device has not walked yet: the account's first, a new one, or one from a
 * carried pin.
 */
function newPage(
  known: Knowledge | null,
  page: RosterPage,
  current: CurrentHead,
  now: number,
  userId: string,
): PageResult {
  const { pin = null, fresh = false } = known ?? {};
  if (pin && leftBefore(pin).includes(current.aikPub)) return tamper(pin, 'rollback', now);
  const [first, ...rest] = page.entries;
  if (!first) return pin ? tamper(pin, 'no-chain', now) : wait(null);
  const events: RosterEvent[] = [];
  const ownChain = fresh && pin?.aikPub === current.aikPub;
  try {
    let start = pinFromStart(first, userId, now);
    if (start.aikPub !== current.aikPub) return tamper(pin, 'bad-chain', now);
    if (!pin) events.push({ kind: 'first', aikPub: start.aikPub });
    else if (ownChain) start = passFloor(carriedOnto(start, pin));
    else if (!isIdentity(pin.aikPub)) {
      start = { ...start, pinnedAt: pin.pinnedAt, ...(pin.tampered && { tampered: pin.tampered }) };
    } else {
      const reset = resetOnto(start, { pin, fresh }, page, now);
      if (typeof reset === 'string') return tamper(pin, reset, now);
      events.push({ kind: 'reset', fromAikPub: pin.aikPub, linked: reset.pendingChange.linked });
      start = reset;
    }
    return finish(walk(start, rest, userId, events), current, page.more, events, now);
  } catch (error) {
    return tamper(pin, reasonOf(error), now, ownChain);
  }
}

type ChangedPin = RosterPin & Required<Pick<RosterPin, 'pendingChange'>>;

/** The start of a new identity with what was known of the old one, or why the change cannot be honest. */
function resetOnto(
  start: RosterPin,
  { pin, fresh }: Knowledge,
  page: RosterPage,
  now: number,
): ChangedPin | 'rollback' | 'bad-chain' {
  const { aikPub, epoch, rosterHash, pendingChange, tampered } = pin;
  const hkPub = start.v2?.hk?.hkPub;
  if (hkPub && everHkIds(pin).has(hkIdOf(hkPub))) return 'bad-chain';
  let vouched = isVouchedFor(start, pin, page);
  let kept: ReadonlySet<string> | undefined;
  if (vouched && !fresh && start.v2?.start === 1) {
    const verdict = checkOwnLinkedStart(pin, page.entries[0]!);
    if (verdict === 'rollback') return verdict;
    if (verdict === 'bad') return 'bad-chain';
    if (verdict === 'ok') kept = new Set(start.devices.map((device) => device.sdId));
    else vouched = false;
  }
  const fromAikPub = pendingChange?.fromAikPub ?? aikPub;
  const isHeld = !fresh && (!tampered || wasSetBack(pin)) && (!pendingChange || kept !== undefined);
  const heldRosters = isHeld
    ? addHeld(pin.heldRosters, [heldRosterOf(pin, kept ?? new Set(), kept !== undefined)])
    : trustedRosters(pin);
  return {
    ...start,
    pinnedAt: pin.pinnedAt,
    seenAt: now,
    heldAiks: remember(pin.heldAiks, { aikPub, epoch, rosterHash }, fromAikPub),
    pendingChange: {
      fromAikPub,
      linked: vouched && (pendingChange?.linked ?? true),
      wasVerified: pendingChange?.wasVerified ?? pin.verified,
      at: now,
    },
    ...(tampered && { tampered }),
    ...(heldRosters.length > 0 && { heldRosters }),
  };
}

/** Whether the pinned identity signed that this start follows it. */
function isVouchedFor(start: RosterPin, pin: RosterPin, { link, inbound }: RosterPage): boolean {
  const direct = inbound?.fromAikPub === pin.aikPub && inbound.toAikPub === start.aikPub;
  const vouching = link ?? (direct && { fromAikPub: inbound.fromAikPub, sig: inbound.link });
  return (
    !!vouching &&
    vouching.fromAikPub === pin.aikPub &&
    verifyResetLink(vouching.sig, pin.userId, pin.aikPub, start.aikPub, start.rosterHash)
  );
}

/** Applies a page of the pinned identity's chain after the account has left that identity. */
export function awayPage(
  { pin, fresh }: Knowledge,
  page: RosterPage,
  current: CurrentHead,
  now: number,
  quiet: boolean,
): PageResult {
  const events: RosterEvent[] = [];
  let walked = pin;
  try {
    let entries = page.entries;
    if (fresh) {
      const [first, ...rest] = entries;
      if (!first) return tamper(pin, 'no-chain', now);
      const start = pinFromStart(first, pin.userId, now);
      if (start.aikPub !== pin.aikPub) return tamper(pin, 'bad-chain', now);
      walked = passFloor(carriedOnto(start, pin));
      entries = rest;
    }
    walked = walk(walked, entries, pin.userId, events);
  } catch (error) {
    return tamper(pin, reasonOf(error), now, true);
  }
  if (page.more) {
    if (walked.epoch === pin.epoch) return tamper(pin, 'no-chain', now);
    return { pin: walked, events, needMore: true, ask: askAfter(walked) };
  }
  const side = quiet && sideWalkFrom(walked, page, current, now);
  if (!side) return { pin: walked, events, needMore: true, ask: {} };
  const target = { aikPub: side.links[0]!.toAikPub, epoch: 0 };
  return { pin: { ...walked, side }, events, needMore: true, ask: askAfter(target) };
}

/** Moves a side walk on. Returns the result, or the pin with which the page is applied the ordinary way. */
function walkSideways(
  pin: RosterPin,
  page: RosterPage,
  current: CurrentHead,
  now: number,
): PageResult | RosterPin {
  const { passed = [], ended, restarted } = pin.side!;
  if (passed.includes(current.aikPub)) return tamper(pin, 'rollback', now);
  const moved = ended ? null : (sideStep(pin, page, now) ?? prevStep(pin, page, now));
  if (moved) return moved;
  if (passed.length > 0 && page.chainAikPub !== undefined) {
    const canRestart =
      ended && !restarted && page.chainAikPub === pin.aikPub && current.aikPub !== pin.aikPub;
    return canRestart ? restartWalk(pin, page, current, now) : wait(pin);
  }
  const heldAiks = passed
    .filter((aikPub) => aikPub !== pin.aikPub)
    .reduce((held, aikPub) => remember(held, { aikPub, epoch: 0, rosterHash: '' }, pin.aikPub), pin.heldAiks);
  return { ...withoutSide(pin), heldAiks };
}

/** Starts an ended side walk once more, as the server may name other links by now. */
function restartWalk(pin: RosterPin, page: RosterPage, current: CurrentHead, now: number): PageResult {
  const old = pin.side!;
  const { passed = [], dropped, startHkPub } = old;
  const away = awayPage({ pin: withoutSide(pin), fresh: false }, page, current, now, true);
  if (!away.pin || away.pin.tampered) return away;
  // A new identity had already continued the pinned head, so no later roster of the old one can be honest.
  if (away.pin.epoch !== pin.epoch) return tamper(pin, 'bad-chain', now);
  const side = away.pin.side;
  const agrees = old.links.every(
    (link, i) => !passed.includes(link.fromAikPub) || side?.links[i]?.toAikPub === link.toAikPub,
  );
  if (!side || !agrees) return { ...away, pin: { ...away.pin, side: { ...old, restarted: true } }, ask: {} };
  const again = { ...side, restarted: true as const, passed, dropped, ...(startHkPub && { startHkPub }) };
  return { ...away, pin: { ...away.pin, side: again } };
}
