// Whether a pin vouches for the device that a message names, at the identity and epoch that it names.
import { heldRosterFor, mayHaveForgotten, trustedRosters } from '../roster/pin';
import type { HeldRoster, RosterPin } from '../roster/rosterTypes';

export type UnlistedStanding =
  | 'not-listed'
  | 'unknown-aik'
  | 'untrusted'
  | 'pending'
  /** The pin has not been walked up to the message's epoch yet. */
  | 'stale'
  /** The pin no longer knows all removed devices; this may have been one. */
  | 'forgotten'
  /** The account has left the identity, and no roster kept of it tells whether the device was listed. */
  | 'earlier';

export interface ListedDevice {
  readonly kind: 'listed';
  readonly device: { readonly sdId: string; readonly edPub: string; readonly label: string };
  /** The device was listed under an identity that the account has left. */
  readonly held?: { readonly removed: boolean };
}

export type DeviceStanding = ListedDevice | { readonly kind: UnlistedStanding };

const NOT_LISTED: DeviceStanding = { kind: 'not-listed' };

export function deviceAt(pin: RosterPin | null, aikPub: string, epoch: number, sdId: string): DeviceStanding {
  if (!pin?.aikPub) return { kind: 'unknown-aik' };
  if (pin.tampered) return { kind: 'untrusted' };
  if (aikPub === pin.aikPub) return inPinnedChain(pin, epoch, sdId);
  const held = heldRosterFor(pin, aikPub);
  if (held) {
    return trustedRosters(pin).includes(held) ? inHeldRoster(held, pin, epoch, sdId) : { kind: 'pending' };
  }
  const wasKnown =
    pin.pendingChange?.fromAikPub === aikPub || pin.heldAiks.some((earlier) => earlier.aikPub === aikPub);
  return { kind: wasKnown ? 'earlier' : 'unknown-aik' };
}

function inPinnedChain(pin: RosterPin, epoch: number, sdId: string): DeviceStanding {
  if (pin.pendingChange) return { kind: 'pending' };
  if (pin.partial || pin.floor || epoch > pin.epoch) return { kind: 'stale' };
  const isIt = (device: { readonly sdId: string }) => device.sdId === sdId;
  const current = pin.devices.find(isIt);
  if (current) return current.addedEpoch <= epoch ? { kind: 'listed', device: current } : NOT_LISTED;
  const removed = pin.removed.find(isIt);
  if (removed) {
    const wasListed = removed.addedEpoch <= epoch && epoch < removed.removedEpoch;
    return wasListed ? { kind: 'listed', device: removed } : NOT_LISTED;
  }
  return mayHaveForgotten(pin) ? { kind: 'forgotten' } : NOT_LISTED;
}

function inHeldRoster(held: HeldRoster, pin: RosterPin, epoch: number, sdId: string): DeviceStanding {
  if (epoch > held.finalEpoch) return held.closedByLink ? NOT_LISTED : { kind: 'earlier' };
  const device = held.devices.find((listed) => listed.sdId === sdId);
  if (!device) return held.truncated ? { kind: 'forgotten' } : NOT_LISTED;
  const { edPub, addedEpoch, removedEpoch } = device;
  const removed = removedEpoch !== 0;
  if (addedEpoch > epoch || (removed && removedEpoch <= epoch)) return NOT_LISTED;
  const label = pin.devices.find((listed) => listed.sdId === sdId)?.label ?? '';
  return { kind: 'listed', device: { sdId, edPub, label }, held: { removed } };
}
