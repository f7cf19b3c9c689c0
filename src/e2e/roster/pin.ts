// The pin is this device's trust record of one account's roster chain: the identity it trusts, the head it has
// walked to, and what it remembers of earlier devices, keys and identities.

import { type Fields, isObject, jsonObject } from '../../vocabulary/jsonObject';
import { isWholeNumber } from '../bytes';
import { isKeyB64Shape } from '../keys';
import {
  SECRET_CARRIED_HELD_MAX,
  SECRET_HELD_ROSTER_DEVICES_MAX,
  SECRET_HELD_ROSTER_HK_IDS_MAX,
  SECRET_HELD_ROSTERS_CARRIED_MAX,
  SECRET_HELD_ROSTERS_MAX,
  SECRET_LINKS_MAX,
  SECRET_PIN_HASHES_MAX,
} from '../limits';
import type {
  CarriedPin,
  ChainLink,
  HeldAik,
  HeldRoster,
  HkListing,
  OpenedRoster,
  PinLogEntry,
  PinV2,
  RemovedDevice,
  RosterAsk,
  RosterPin,
  SecretRosterV2,
} from './rosterTypes';
import { ROSTER_VERSION, ZERO_HASH_B64 } from './rosterV1';
import { hkIdOf, sameRecovery } from './rosterV2';

export const PIN_REMOVED_MAX = 512;
/** Stored pins may come from a version of the app that kept only this many removed devices. */
const REMOVED_SURELY_KEPT = 64;
export const PIN_HELD_AIKS_MAX = 16;

/** False for an unreadable pin's empty `aikPub`, which must never pass for an identity. */
export const isIdentity = isKeyB64Shape;

type OptionalField = {
  [K in keyof RosterPin]-?: undefined extends RosterPin[K] ? K : never;
}[keyof RosterPin];

/** Returns the very same pin when it has none of these fields. */
export function without(pin: RosterPin, ...fields: readonly OptionalField[]): RosterPin {
  if (!fields.some((field) => field in pin)) return pin;
  const copy: { -readonly [K in keyof RosterPin]: RosterPin[K] } = { ...pin };
  for (const field of fields) delete copy[field];
  return copy;
}

const newest = <T>(list: readonly T[], max: number): readonly T[] =>
  list.length > max ? list.slice(list.length - max) : list;

// Making and moving a pin.

export const blankPin = (userId: string, aikPub: string, pinnedAt: number): RosterPin => ({
  v: 1,
  userId,
  aikPub,
  epoch: 0,
  rosterHash: '',
  devices: [],
  removed: [],
  heldAiks: [],
  verified: false,
  pinnedAt,
});

export function pinOf(start: OpenedRoster, userId: string, pinnedAt: number): RosterPin {
  const { aikPub, epoch } = start.roster;
  const blank: RosterPin = {
    ...blankPin(userId, aikPub, pinnedAt),
    ...(start.version === ROSTER_VERSION && epoch === 1 && { v1Start: true }),
  };
  if (start.version === ROSTER_VERSION) return advance(blank, start, []);
  const { hk, recovery, linkedStart, restoredStart } = start.roster;
  const kind = restoredStart ? 3 : linkedStart ? 1 : 0;
  return advance(blank, start, [], { since: epoch, hk, recovery, ...(epoch === 1 && { start: kind }) });
}

function withLogEntry(log: readonly PinLogEntry[], epoch: number, { hk, recovery }: Omit<PinV2, 'log'>) {
  const last = log.at(-1);
  const hkPub = hk?.hkPub ?? null;
  if (last && last.hkPub === hkPub && sameRecovery(last.recovery, recovery)) return log;
  return newest([...log, { epoch, hkPub, recovery }], SECRET_PIN_HASHES_MAX);
}

function withHash(hashes: RosterPin['hashes'], epoch: number, hash: string): Record<string, string> {
  const entries = Object.entries<string>({ ...hashes, [epoch]: hash });
  if (entries.length > SECRET_PIN_HASHES_MAX) entries.sort(([a], [b]) => Number(a) - Number(b));
  return Object.fromEntries(newest(entries, SECRET_PIN_HASHES_MAX));
}

/** Moves the pin to its next roster; `v2` is given when that is of version 2. */
export function advance(
  pin: RosterPin,
  { roster, hash }: OpenedRoster,
  removed: readonly RemovedDevice[],
  v2?: Omit<PinV2, 'log'>,
): RosterPin {
  const { epoch, devices } = roster;
  const moved: RosterPin = { ...pin, epoch, rosterHash: hash, devices, removed };
  if (!v2) return moved;
  const hkIds = pin.hkIds ?? [];
  const hkId = v2.hk && hkIdOf(v2.hk.hkPub);
  return {
    ...moved,
    v2: { ...v2, log: withLogEntry(pin.v2?.log ?? [], epoch, v2) },
    hkIds: hkId && hkId !== hkIds.at(-1) ? newest([...hkIds, hkId], SECRET_PIN_HASHES_MAX) : hkIds,
    hashes: withHash(pin.hashes, epoch, hash),
  };
}

/** Adds an identity that the account left. When the list is full, the identity to `keep` outlives older ones. */
export function remember(heldAiks: readonly HeldAik[], left: HeldAik, keep?: string): readonly HeldAik[] {
  if (!isIdentity(left.aikPub)) return heldAiks;
  const all = [...heldAiks.filter((held) => held.aikPub !== left.aikPub), left];
  const kept = all.length > PIN_HELD_AIKS_MAX && all.find((held) => held.aikPub === keep);
  if (!kept) return newest(all, PIN_HELD_AIKS_MAX);
  const others = all.filter((held) => held !== kept);
  return [kept, ...newest(others, PIN_HELD_AIKS_MAX - 1)];
}

export const rememberRosters = (
  heldAiks: readonly HeldAik[],
  rosters: readonly HeldRoster[],
): readonly HeldAik[] =>
  rosters.reduce(
    (known, { aikPub, finalEpoch, finalHash }) =>
      remember(known, { aikPub, epoch: finalEpoch, rosterHash: finalHash }),
    heldAiks,
  );

export function addHeld(
  heldRosters: readonly HeldRoster[] = [],
  more: readonly HeldRoster[],
): readonly HeldRoster[] {
  const replaced = new Set(more.map((held) => held.aikPub));
  const others = heldRosters.filter((held) => !replaced.has(held.aikPub));
  return newest([...others, ...more], SECRET_HELD_ROSTERS_MAX);
}

/**
 * Adds the last rosters of identities that led to the pinned one, oldest first. All of these identities are remembered,
 * also those whose rosters don't fit: messages were addressed to each of them.
 */
export const withEarlier = (pin: RosterPin, rosters: readonly HeldRoster[]): RosterPin =>
  rosters.length === 0
    ? pin
    : {
        ...pin,
        heldAiks: rememberRosters(pin.heldAiks, rosters),
        heldRosters: addHeld(pin.heldRosters, rosters),
      };

/** Whether the pin may lack devices that were removed long ago. */
export const mayHaveForgotten = ({ removed }: RosterPin): boolean => removed.length >= REMOVED_SURELY_KEPT;

/**
 * Whether the pin distrusts the server only because that showed an older state, as after a backup was put back. What
 * the pin had walked before is as true as it was.
 */
export const wasSetBack = ({ tampered, forked, splitView, partial, floor }: RosterPin): boolean =>
  (tampered?.reason === 'rollback' || tampered?.reason === 'no-identity') &&
  !(forked || splitView || partial || floor);

/**
 * The record that a pin keeps of its identity once the account has left it; `kept` names the devices that the next
 * identity took over.
 */
export function heldRosterOf(pin: RosterPin, kept: ReadonlySet<string>, closedByLink: boolean): HeldRoster {
  const room = Math.max(0, SECRET_HELD_ROSTER_DEVICES_MAX - pin.devices.length);
  const removed = newest(pin.removed, room);
  const current = pin.devices.map((device) => ({
    ...device,
    removedEpoch: kept.has(device.sdId) ? 0 : pin.epoch + 1,
  }));
  return {
    aikPub: pin.aikPub,
    finalEpoch: pin.epoch,
    finalHash: pin.rosterHash,
    truncated: removed.length < pin.removed.length || mayHaveForgotten(pin),
    closedByLink,
    hkIdsTruncated: false,
    devices: [...current, ...removed].map(({ sdId, edPub, addedEpoch, removedEpoch }) => ({
      sdId,
      edPub,
      addedEpoch,
      removedEpoch,
    })),
    hkIds: (pin.hkIds ?? []).toReversed(),
  };
}

/** What the pin knows of the identities that the person trusts, its present one included. */
export function rostersKnown(pin: RosterPin): readonly HeldRoster[] {
  if (pin.tampered && !wasSetBack(pin)) return [];
  return pinUsable(without(pin, 'tampered'))
    ? addHeld(pin.heldRosters, [heldRosterOf(pin, new Set(), false)])
    : trustedRosters(pin);
}

// The stored form.

const isWhole = (value: unknown): value is number => isWholeNumber(value, 0, Number.MAX_SAFE_INTEGER);
const isText = (value: unknown): value is string => typeof value === 'string';
const isTextList = (value: unknown): boolean => Array.isArray(value) && value.every(isText);
const absentOr = (value: unknown, test: (value: unknown) => boolean): boolean =>
  value === undefined || test(value);

const isChainLink = (value: unknown): value is ChainLink =>
  isObject(value) &&
  isIdentity(value.fromAikPub) &&
  isIdentity(value.toAikPub) &&
  isText(value.link) &&
  value.link !== '' &&
  value.link.length <= 128;

export const isLinkList = (value: unknown): value is readonly ChainLink[] =>
  Array.isArray(value) && value.length <= SECRET_LINKS_MAX && value.every(isChainLink);

const isSideWalk = (side: unknown): boolean =>
  isObject(side) &&
  isLinkList(side.links) &&
  isWhole(side.hop) &&
  side.hop < side.links.length &&
  Array.isArray(side.held) &&
  isTextList(side.dropped) &&
  absentOr(side.startHkPub, isText) &&
  absentOr(side.ended, (ended) => ended === true) &&
  absentOr(side.restarted, (restarted) => restarted === true) &&
  absentOr(side.needPrev, isWhole) &&
  absentOr(side.passed, isTextList) &&
  isWhole(side.at) &&
  absentOr(side.chain, isObject) &&
  absentOr(side.prev, isObject);

const isStoredPin = (pin: Fields, userId: string): boolean =>
  pin.v === 1 &&
  pin.userId === userId &&
  isText(pin.aikPub) &&
  isText(pin.rosterHash) &&
  isWhole(pin.epoch) &&
  isWhole(pin.pinnedAt) &&
  [pin.devices, pin.removed, pin.heldAiks].every(Array.isArray) &&
  typeof pin.verified === 'boolean' &&
  absentOr(pin.v2, (v2) => isObject(v2) && isWhole(v2.since)) &&
  absentOr(pin.hkIds, isTextList) &&
  absentOr(pin.hashes, isObject) &&
  absentOr(pin.heldRosters, Array.isArray) &&
  absentOr(pin.side, isSideWalk);

/** An unreadable pin counts as tampered with, never as missing: without a pin, the next identity would be trusted. */
export function parseStoredPin(text: string, userId: string, now: number): RosterPin {
  const stored = jsonObject(text);
  if (stored && isStoredPin(stored, userId)) return stored as unknown as RosterPin;
  return { ...blankPin(userId, '', now), tampered: { reason: 'unreadable', at: now } };
}

// What a pin knows.

export const pinUsable = (pin: RosterPin | null | undefined): pin is RosterPin =>
  !!pin && !pin.pendingChange && !pin.tampered && !pin.partial && !pin.floor;

export function pinHashAt(pin: RosterPin, aikPub: string, epoch: number): string | undefined {
  if (aikPub !== pin.aikPub) return undefined;
  return epoch === pin.epoch ? pin.rosterHash : pin.hashes?.[epoch];
}

/** Whether the chain was at roster version 2 at that epoch; undefined when the pin can't tell. */
export const pinV2At = (pin: RosterPin, aikPub: string, epoch: number): boolean | undefined =>
  aikPub === pin.aikPub && epoch <= pin.epoch ? !!pin.v2 && epoch >= pin.v2.since : undefined;

/** The roster of that epoch as far as the pin knows it: its keys, without devices. */
export function pinRosterAt(pin: RosterPin, aikPub: string, epoch: number): SecretRosterV2 | null {
  const { v2, userId } = pin;
  if (!v2?.log || aikPub !== pin.aikPub || epoch > pin.epoch || epoch < v2.since) return null;
  const entry = v2.log.findLast((change) => change.epoch <= epoch);
  const hkPub = entry?.hkPub;
  return {
    userId,
    aikPub,
    epoch,
    prevHash: ZERO_HASH_B64,
    linkedStart: epoch === 1 && (v2.start === 1 || v2.start === 3),
    restoredStart: epoch === 1 && v2.start === 3,
    devices: [],
    hk: hkPub ? { hkPub, hkEpoch: v2.log.find((change) => change.hkPub === hkPub)!.epoch } : null,
    recovery: entry?.recovery ?? null,
  };
}

/** The hidden keys that the account listed, oldest first. */
export function pinHkListing(pin: RosterPin | null | undefined): HkListing {
  if (!pin) return { order: [], complete: false };
  const earlier = (pin.heldRosters ?? []).flatMap((held) => held.hkIds.toReversed());
  return {
    order: [...new Set([...earlier, ...(pin.hkIds ?? [])])],
    complete: !pin.partial && !pin.floor && pin.v2?.start === 0,
  };
}

export function everHkIds({ hkIds = [], heldRosters = [], side }: RosterPin): ReadonlySet<string> {
  const held = [...heldRosters, ...(side?.held ?? [])].flatMap((roster) => roster.hkIds);
  const walked = [side?.prev, side?.chain].flatMap((pin) => (pin ? [...everHkIds(pin)] : []));
  return new Set([...hkIds, ...held, ...walked]);
}

export const heldRosterFor = (pin: RosterPin, aikPub: string): HeldRoster | undefined =>
  pin.heldRosters?.find((held) => held.aikPub === aikPub);

/** The recipients of a message: the pinned devices except `dropped`, and the hidden key. */
export const pinSendView = ({
  side,
  v2,
}: RosterPin): { dropped: ReadonlySet<string>; hkPub: string | null } => ({
  dropped: new Set(side?.dropped),
  hkPub: side?.startHkPub ?? v2?.hk?.hkPub ?? null,
});

export const askAfter = ({ aikPub, epoch }: Pick<RosterPin, 'aikPub' | 'epoch'>): RosterAsk => ({
  aikPub,
  sinceEpoch: epoch,
});

export function pinAsk(pin: RosterPin | null | undefined): RosterAsk {
  if (!pin) return {};
  const { side } = pin;
  if (side?.ended) return side.restarted ? {} : askAfter(pin);
  if (side?.needPrev !== undefined) return askAfter(side.prev ?? pin);
  const link = side?.links[side.hop];
  if (link) return askAfter({ aikPub: link.toAikPub, epoch: side?.chain?.epoch ?? 0 });
  return isIdentity(pin.aikPub) ? askAfter(pin) : {};
}

// Changes to a pin that do not come from the chain.

/**
 * The held rosters of the identities up to the last one that the person accepted. If that one has no held roster, as
 * after tampering, `heldAiks` tells which identities came before it. Entries there with epoch 0 came from another
 * device, and their place in the order is unknown.
 */
export function trustedRosters({
  heldRosters = [],
  heldAiks,
  pendingChange,
}: RosterPin): readonly HeldRoster[] {
  if (!pendingChange) return heldRosters;
  const isAccepted = ({ aikPub }: { readonly aikPub: string }) => aikPub === pendingChange.fromAikPub;
  const accepted = heldRosters.findIndex(isAccepted);
  if (accepted >= 0) return heldRosters.slice(0, accepted + 1);
  const place = heldAiks.findIndex((left) => isAccepted(left) && left.epoch > 0);
  const before = new Set(heldAiks.slice(0, Math.max(0, place)).map(({ aikPub }) => aikPub));
  const strange = heldRosters.findIndex(({ aikPub }) => !before.has(aikPub));
  return strange < 0 ? heldRosters : heldRosters.slice(0, strange);
}

/**
 * Accepts the change to the pinned identity. Of the identities between it and the last accepted one, only an unbroken
 * run of linked ones that leads to it is trusted along with it: anybody may have made the others.
 */
export function acceptPinChange(pin: RosterPin): RosterPin {
  const { heldRosters, pendingChange } = pin;
  if (!pendingChange) return pin;
  const accepted = without(pin, 'pendingChange');
  if (!heldRosters) return accepted;
  const trusted = trustedRosters(pin);
  const since = heldRosters.slice(trusted.length);
  const continued = since.slice(since.findLastIndex(({ closedByLink }) => !closedByLink) + 1);
  return { ...accepted, heldRosters: [...trusted, ...continued] };
}

export function markPinVerified(pin: RosterPin, verified: boolean): RosterPin {
  const settled = verified ? without(acceptPinChange(pin), 'vouched') : pin;
  return settled.verified === verified ? settled : { ...settled, verified };
}

export const markSplitView = (pin: RosterPin, now: number): RosterPin => ({
  ...without(pin, 'side'),
  tampered: pin.tampered ?? { reason: 'split-view', at: now },
  splitView: true,
});

/** The furthest head that the pin trusts: the one it has walked to, or a later one that another device vouched for. */
export const trustedHead = ({
  epoch,
  rosterHash,
  floor,
}: RosterPin): { epoch: number; rosterHash: string } =>
  floor && floor.epoch > epoch ? floor : { epoch, rosterHash };

/** The identities that the account had left before the pinned one. */
export const leftBefore = ({ heldAiks, pendingChange }: RosterPin): string[] => [
  ...heldAiks.map((held) => held.aikPub),
  ...(pendingChange ? [pendingChange.fromAikPub] : []),
];

/** The part of a pin that another device of this account is given. */
export function carryPin(pin: RosterPin): CarriedPin {
  const { userId, aikPub, pendingChange, side } = pin;
  const { epoch, rosterHash } = trustedHead(pin);
  const left = [...leftBefore(pin), ...(side?.passed ?? [])];
  const heldAiks = left.filter(
    (held, i) => isIdentity(held) && held !== aikPub && left.lastIndexOf(held) === i,
  );
  const heldRosters = newest(pin.heldRosters ?? [], SECRET_HELD_ROSTERS_CARRIED_MAX).map((held) =>
    held.hkIds.length > SECRET_HELD_ROSTER_HK_IDS_MAX
      ? { ...held, hkIds: held.hkIds.slice(0, SECRET_HELD_ROSTER_HK_IDS_MAX), hkIdsTruncated: true }
      : held,
  );
  return {
    userId,
    aikPub,
    epoch,
    rosterHash,
    verified: pin.verified,
    tampered: !!(pin.tampered || pin.forked),
    ...(pin.forked && { forked: true }),
    ...(pendingChange &&
      isIdentity(pendingChange.fromAikPub) && {
        pendingChange: {
          fromAikPub: pendingChange.fromAikPub,
          linked: pendingChange.linked,
          wasVerified: pendingChange.wasVerified,
        },
      }),
    heldAiks: newest(heldAiks, SECRET_CARRIED_HELD_MAX),
    ...(heldRosters.length > 0 && { heldRosters }),
  };
}
