// Moves a pin along one chain, or marks it as tampered with. The page rules and the side walks build on this.
import { demand, SecretError } from '../errors';
import { advance, blankPin, everHkIds, PIN_REMOVED_MAX, pinOf, without } from './pin';
import type {
  CarriedPin,
  CurrentHead,
  OpenedRoster,
  OpenedRosterV2,
  PageResult,
  PinV2,
  RosterDevice,
  RosterEvent,
  RosterHead,
  RosterPin,
  SecretRosterV2,
  SignedRoster,
  TamperReason,
} from './rosterTypes';
import { checkChainStart, checkSuccessor, ROSTER_VERSION, ZERO_HASH_B64 } from './rosterV1';
import { checkChainStartV2, checkSuccessorV2, checkUpgradeSuccessor, openAnyRoster, VIA } from './rosterV2';

/** The error message that stands for two different rosters at one epoch, and tells them from any other fault. */
const FORK = 'fork';

export const reasonOf = (error: unknown): 'fork' | 'bad-chain' =>
  error instanceof SecretError && error.message === FORK ? 'fork' : 'bad-chain';

/** Ends the walk for now with this pin; nothing more is requested. */
export const wait = (pin: RosterPin | null, events: readonly RosterEvent[] = []): PageResult => ({
  pin,
  events,
  needMore: false,
});

export function tamper(pin: RosterPin | null, reason: TamperReason, now: number, forked = false): PageResult {
  const events: RosterEvent[] = [{ kind: 'tampered', reason }];
  if (!pin) return wait(pin, events);
  const marked: RosterPin = {
    ...without(pin, 'partial', 'side'),
    tampered: pin.tampered ?? { reason, at: now },
    ...(reason === 'fork' && forked && { forked }),
  };
  return wait(marked, events);
}

// Heads.

export const headOf = ({ aikPub, epoch, rosterHash, devices }: RosterPin): RosterHead => ({
  aikPub,
  epoch,
  hash: rosterHash,
  devices,
});

export function headV2({ userId, aikPub, epoch, devices, v2 }: RosterPin): SecretRosterV2 {
  demand(v2 !== undefined, 'bad-chain', 'not a v2 head');
  const { hk, recovery } = v2;
  return {
    userId,
    aikPub,
    epoch,
    prevHash: ZERO_HASH_B64,
    linkedStart: false,
    restoredStart: false,
    devices,
    hk,
    recovery,
  };
}

// Starting a pin.

function checkStart(start: OpenedRoster): void {
  if (start.version === ROSTER_VERSION) checkChainStart(start.roster);
  else if (start.roster.linkedStart) checkStartAlone(start.roster);
  else checkChainStartV2(start.roster);
}

/**
 * Checks a start that continues another chain, without knowing that chain. Epochs need no check: the format bounds them
 * to 1.
 */
function checkStartAlone({ devices, restoredStart, recovery }: SecretRosterV2): void {
  demand(devices.length > 0, 'bad-chain', 'a linked start carries devices at epoch 1');
  const restored = devices.length === 1 && devices[0]!.via === VIA.recovery && recovery !== null;
  const message = 'a restored start lists exactly the restoring device and the recovery entry';
  demand(!restoredStart || restored, 'bad-chain', message);
}

/** The first roster of an identity that took over devices of another; null for any other roster. */
export function openLinkedStart(signed: SignedRoster, userId: string): OpenedRosterV2 | null {
  const start = openAnyRoster(signed, userId);
  const linked = start.version !== ROSTER_VERSION && start.roster.linkedStart && !start.roster.restoredStart;
  return linked ? start : null;
}

export function pinFromStart(signed: SignedRoster, userId: string, now: number): RosterPin {
  const start = openAnyRoster(signed, userId);
  checkStart(start);
  return pinOf(start, userId, now);
}

/** A pin that has walked nothing yet, and must pass through the head that the other device had walked to. */
export function pinFromCarried(carried: CarriedPin, now: number): RosterPin {
  const { userId, aikPub, epoch, rosterHash, verified, tampered, forked, pendingChange, heldRosters } =
    carried;
  return {
    ...blankPin(userId, aikPub, now),
    heldAiks: carried.heldAiks.map((held) => ({ aikPub: held, epoch: 0, rosterHash: '' })),
    verified,
    floor: { epoch, rosterHash },
    ...(heldRosters?.length && { heldRosters }),
    ...(pendingChange && { pendingChange: { ...pendingChange, at: now } }),
    ...(tampered && { tampered: { reason: 'carried', at: now } }),
    ...(forked && { forked }),
  };
}

/** Adds what the other device knew to a pin at the start of the same identity. */
export function carriedOnto(start: RosterPin, carried: RosterPin): RosterPin {
  const { heldAiks, verified, pendingChange, tampered, forked, heldRosters, floor } = carried;
  return {
    ...start,
    heldAiks,
    verified,
    ...(pendingChange && { pendingChange }),
    ...(tampered && { tampered }),
    ...(forked && { forked }),
    ...(heldRosters && { heldRosters }),
    ...(floor && { floor }),
  };
}

// Walking.

export function passFloor(pin: RosterPin): RosterPin {
  const { floor, epoch, rosterHash } = pin;
  if (!floor || epoch < floor.epoch) return pin;
  demand(epoch > floor.epoch || rosterHash === floor.rosterHash, 'bad-chain', FORK);
  return without(pin, 'floor');
}

interface Change {
  readonly added: readonly RosterDevice[];
  readonly removed: readonly RosterDevice[];
  readonly v2?: Omit<PinV2, 'log'>;
}

/** Judges a successor by the rules for its version and the head's. */
function judge(pin: RosterPin, next: OpenedRoster, events: RosterEvent[]): Change {
  const removedIds = new Set(pin.removed.map((device) => device.sdId));
  if (next.version === ROSTER_VERSION) {
    demand(!pin.v2, 'bad-chain', 'a v1 roster after a v2 roster');
    return checkSuccessor(headOf(pin), next.roster, removedIds);
  }
  const { epoch, hk, recovery } = next.roster;
  if (!pin.v2) {
    checkUpgradeSuccessor(headOf(pin), next.roster);
    return { added: [], removed: [], v2: { since: epoch, hk, recovery, ...(pin.v1Start && { start: 0 }) } };
  }
  const head = { roster: headV2(pin), hash: pin.rosterHash };
  const change = checkSuccessorV2(head, next.roster, removedIds, everHkIds(pin));
  if (change.recovery !== 'none' && change.recovery !== 'kept') {
    events.push({ kind: 'recovery', change: change.recovery, epoch });
  }
  return { added: change.added, removed: change.removed, v2: { ...pin.v2, hk, recovery } };
}

/** Moves the pin to its next roster and adds what changed to `events`. */
export function step(pin: RosterPin, next: OpenedRoster, events: RosterEvent[]): RosterPin {
  const { epoch } = next.roster;
  const { added, removed, v2 } = judge(pin, next, events);
  events.push(
    ...added.map((device) => ({ kind: 'added', device, epoch }) as const),
    ...removed.map((device) => ({ kind: 'removed', device, epoch }) as const),
  );
  const gone = [...pin.removed, ...removed.map((device) => ({ ...device, removedEpoch: epoch }))];
  return advance(pin, next, gone.slice(-PIN_REMOVED_MAX), v2);
}

/** Walks the pin along the entries; those that it has walked before are passed over. Throws at the first fault. */
export function walk(
  pin: RosterPin,
  entries: readonly SignedRoster[],
  userId: string,
  events: RosterEvent[],
): RosterPin {
  return entries.reduce((walked, entry) => {
    const next = openAnyRoster(entry, userId);
    const { aikPub, epoch } = next.roster;
    if (walked.epoch === 0 || epoch > walked.epoch) return passFloor(step(walked, next, events));
    demand(aikPub === walked.aikPub, 'bad-chain', 'foreign entry');
    demand(epoch < walked.epoch || next.hash === walked.rosterHash, 'bad-chain', FORK);
    return walked;
  }, pin);
}

/** Compares a walked pin with the head that the server names. */
export function finish(
  walked: RosterPin,
  current: CurrentHead,
  more: boolean,
  events: readonly RosterEvent[],
  now: number,
): PageResult {
  const pin = without(walked, 'partial');
  if (pin.epoch > current.epoch) return tamper(pin, 'bad-chain', now);
  if (pin.epoch < current.epoch) {
    return more ? { pin: { ...pin, partial: true }, events, needMore: true } : tamper(pin, 'no-chain', now);
  }
  if (pin.rosterHash !== current.hash) return tamper(pin, 'fork', now);
  if (pin.floor) return tamper(pin, 'rollback', now);
  return wait(pin, events);
}
