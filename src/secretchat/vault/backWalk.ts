// Walks back over an account's earlier identities, as far as each vouched for the next, to learn which devices and
// hidden keys they listed. Each step is proven twice: the newer identity signed the hash of the older one's last
// roster, and the older one signed the link. If the server shows something else, the walk ends early.
import { orNull } from '../../e2e/errors';
import { SECRET_HELD_ROSTER_DEVICES_MAX, SECRET_LINKS_MAX, SECRET_PIN_HASHES_MAX } from '../../e2e/limits';
import type {
  ChainLink,
  HeldRoster,
  HeldRosterDevice,
  OpenedRoster,
  RosterAsk,
  RosterPage,
} from '../../e2e/roster/rosterTypes';
import { ZERO_HASH_B64 } from '../../e2e/roster/rosterV1';
import { hkIdOf, openAnyRoster, ROSTER_V2_VERSION } from '../../e2e/roster/rosterV2';
import { verifyResetLink } from '../../e2e/roster/statements';

/** The first roster of an identity. */
export interface ChainStart {
  readonly hash: string;
  readonly prevHash: string;
  readonly linked: boolean;
  /** Ids of the devices that the identity began with. */
  readonly carried: readonly string[];
}

/** The chain being read. It ended with `link`, which led to an identity that began with `next`. */
export interface BackWalk {
  /** What to request next. */
  readonly ask: RosterAsk;
  readonly link: ChainLink;
  readonly next: ChainStart;
  readonly entries: readonly OpenedRoster[];
  readonly inbound?: ChainLink;
  /** The rosters collected so far, newest identity first. */
  readonly held: readonly HeldRoster[];
}

export const startOf = ({ roster, hash, version }: OpenedRoster): ChainStart => ({
  hash,
  prevHash: roster.prevHash,
  linked: version === ROSTER_V2_VERSION && roster.linkedStart,
  carried: roster.devices.map((device) => device.sdId),
});

/** The link by which this chain continued an older one, if its first roster says that it did. */
export const inboundOf = (
  { inbound }: RosterPage,
  aikPub: string,
  start: ChainStart,
): ChainLink | undefined => (inbound?.toAikPub === aikPub && start.linked ? inbound : undefined);

/** Goes back over this link, to the identity that it came from. */
export const backOver = (link: ChainLink, next: ChainStart, held: readonly HeldRoster[] = []): BackWalk => ({
  ask: { aikPub: link.fromAikPub, sinceEpoch: 0 },
  link,
  next,
  entries: [],
  held,
});

/** The rosters read so far and those of the page; null when the page doesn't continue them. */
function withEntries(walk: BackWalk, page: RosterPage, userId: string): readonly OpenedRoster[] | null {
  const entries = [...walk.entries];
  for (const signed of page.entries) {
    const next = orNull(() => openAnyRoster(signed, userId));
    const last = entries.at(-1);
    const follows =
      next?.roster.aikPub === walk.link.fromAikPub &&
      next.roster.epoch === (last?.roster.epoch ?? 0) + 1 &&
      (!last || next.roster.prevHash === last.hash);
    if (!follows || entries.length === SECRET_PIN_HASHES_MAX) return null;
    entries.push(next);
  }
  return entries;
}

/** Every device that the chain listed, with the epoch from which it no longer did. */
function devicesIn(entries: readonly OpenedRoster[], carried: ReadonlySet<string>): HeldRosterDevice[] {
  const seen = new Map<string, HeldRosterDevice>();
  for (const { roster } of entries) {
    const listed = new Set(roster.devices.map((device) => device.sdId));
    for (const device of seen.values()) {
      if (device.removedEpoch === 0 && !listed.has(device.sdId)) {
        seen.set(device.sdId, { ...device, removedEpoch: roster.epoch });
      }
    }
    for (const { sdId, edPub, addedEpoch } of roster.devices) {
      if (!seen.has(sdId)) seen.set(sdId, { sdId, edPub, addedEpoch, removedEpoch: 0 });
    }
  }
  const end = entries.at(-1)!.roster.epoch + 1;
  return [...seen.values()].map((device) =>
    device.removedEpoch === 0 && !carried.has(device.sdId) ? { ...device, removedEpoch: end } : device,
  );
}

function heldRosterOf({ link, next }: BackWalk, entries: readonly OpenedRoster[]): HeldRoster {
  const { roster, hash } = entries.at(-1)!;
  const final = new Set(roster.devices.map((device) => device.sdId));
  const devices = devicesIn(entries, new Set(next.carried));
  const kept = devices.filter((device) => final.has(device.sdId)).slice(0, SECRET_HELD_ROSTER_DEVICES_MAX);
  const removed = devices
    .filter((device) => !final.has(device.sdId))
    .sort((a, b) => a.removedEpoch - b.removedEpoch);
  const room = SECRET_HELD_ROSTER_DEVICES_MAX - kept.length;
  const fitting = room > 0 ? removed.slice(-room) : [];
  const hkIds = entries.flatMap(({ version, roster: listed }) =>
    version === ROSTER_V2_VERSION && listed.hk ? [hkIdOf(listed.hk.hkPub)] : [],
  );
  return {
    aikPub: link.fromAikPub,
    finalEpoch: roster.epoch,
    finalHash: hash,
    truncated: kept.length < final.size || fitting.length < removed.length,
    closedByLink: true,
    hkIdsTruncated: false,
    devices: [...kept, ...fitting],
    hkIds: [...new Set(hkIds)].reverse(),
  };
}

/** The end of a walk: all earlier rosters, or as many as the server gave. */
interface WalkedBack {
  readonly held: readonly HeldRoster[];
  readonly complete: boolean;
}

/** `trusted`: earlier rosters that this device knows already. A chain without them is false, and ends the walk. */
export function stepBack(
  walk: BackWalk,
  page: RosterPage,
  userId: string,
  trusted: readonly HeldRoster[] = [],
): BackWalk | WalkedBack {
  const { link, next, held } = walk;
  const stopped = { held, complete: false };
  if (page.chainAikPub !== link.fromAikPub || !Array.isArray(page.entries)) return stopped;
  const entries = withEntries(walk, page, userId);
  const first = entries?.[0];
  const last = entries?.at(-1);
  if (!entries || !first || !last) return stopped;
  const start = startOf(first);
  const inbound = walk.entries.length > 0 ? walk.inbound : inboundOf(page, link.fromAikPub, start);
  if (page.more) {
    if (page.entries.length === 0) return stopped;
    const ask = { aikPub: link.fromAikPub, sinceEpoch: last.roster.epoch };
    return { ...walk, ask, entries, ...(inbound && { inbound }) };
  }
  const seen = trusted.find(({ aikPub }) => aikPub === link.fromAikPub);
  const isVouched =
    last.hash === next.prevHash &&
    (!seen || entries[seen.finalEpoch - 1]?.hash === seen.finalHash) &&
    verifyResetLink(link.link, userId, link.fromAikPub, link.toAikPub, next.hash);
  if (!isVouched) return stopped;
  const known = [...held, heldRosterOf(walk, entries)];
  if (inbound && start.prevHash !== ZERO_HASH_B64 && known.length < SECRET_LINKS_MAX) {
    return backOver(inbound, start, known);
  }
  return { held: known, complete: !start.linked };
}
