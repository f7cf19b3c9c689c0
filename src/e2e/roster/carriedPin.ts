// The byte format in which an approving device hands on its pins, with the rosters that they hold of earlier
// identities.
import { utf8ByteLength } from '../../vocabulary/text';
import { type Bytes, b64u, compareBytes, concat, fromB64, lp, Reader, u32be } from '../bytes';
import { provision } from '../devices/provisionRun';
import { isAcceptableSigningPub, sdIdOf } from '../keys';
import { isSecretUserId } from '../labels';
import {
  SECRET_CARRIED_HELD_MAX,
  SECRET_HELD_ROSTER_DEVICES_MAX,
  SECRET_HELD_ROSTER_HK_IDS_MAX,
  SECRET_HELD_ROSTERS_CARRIED_MAX,
  SECRET_HK_ID_BYTES,
  SECRET_SDID_BYTES,
} from '../limits';
import type { CarriedPin, HeldRoster, HeldRosterDevice } from './rosterTypes';

function readIdentity(reader: Reader, message: string): string {
  const aikPub = reader.take(32);
  provision(isAcceptableSigningPub(aikPub), message);
  return b64u(aikPub);
}

const VERIFIED = 1;
const TAMPERED = 2;
const PENDING = 4;
const PENDING_LINKED = 8;
const PENDING_WAS_VERIFIED = 16;
const FORKED = 32;

const carriedHeld = ({ heldAiks }: CarriedPin) => heldAiks.slice(-SECRET_CARRIED_HELD_MAX);

export const carriedPinBytes = (pin: CarriedPin): number =>
  72 + utf8ByteLength(pin.userId) + 32 * ((pin.pendingChange ? 1 : 0) + carriedHeld(pin).length);

export function encodeCarriedPin(pin: CarriedPin): Bytes {
  const { userId, pendingChange } = pin;
  provision(isSecretUserId(userId), 'pin userId');
  const flags =
    (pin.verified ? VERIFIED : 0) |
    // A forked pin has been tampered with by definition.
    (pin.forked ? FORKED | TAMPERED : 0) |
    (pin.tampered ? TAMPERED : 0) |
    (pendingChange ? PENDING : 0) |
    (pendingChange?.linked ? PENDING_LINKED : 0) |
    (pendingChange?.wasVerified ? PENDING_WAS_VERIFIED : 0);
  const held = carriedHeld(pin);
  return concat(
    lp(userId),
    fromB64(pin.aikPub, 32, 'aikPub'),
    u32be(pin.epoch),
    fromB64(pin.rosterHash, 32, 'rosterHash'),
    Uint8Array.of(flags),
    ...(pendingChange ? [fromB64(pendingChange.fromAikPub, 32, 'fromAikPub')] : []),
    Uint8Array.of(held.length),
    ...held.map((aikPub) => fromB64(aikPub, 32, 'heldAik')),
  );
}

export function readCarriedPin(reader: Reader): CarriedPin {
  const userId = reader.str();
  provision(isSecretUserId(userId), 'pin');
  const aikPub = readIdentity(reader, 'pin aikPub');
  const epoch = reader.u32();
  const rosterHash = b64u(reader.take(32));
  const flags = reader.u8();
  provision(flags < 2 * FORKED && epoch >= 1, 'pin flags');
  const has = (flag: number) => (flags & flag) !== 0;
  const pendingChange = has(PENDING) && {
    fromAikPub: readIdentity(reader, 'pin fromAikPub'),
    linked: has(PENDING_LINKED),
    wasVerified: has(PENDING_WAS_VERIFIED),
  };
  provision(has(PENDING) || !has(PENDING_LINKED | PENDING_WAS_VERIFIED), 'pin flags');
  provision(has(TAMPERED) || !has(FORKED), 'pin flags');
  const count = reader.u8();
  provision(count <= SECRET_CARRIED_HELD_MAX, 'pin history');
  return {
    userId,
    aikPub,
    epoch,
    rosterHash,
    verified: has(VERIFIED),
    tampered: has(TAMPERED),
    ...(has(FORKED) && { forked: true }),
    ...(pendingChange && { pendingChange }),
    heldAiks: Array.from({ length: count }, () => readIdentity(reader, 'pin heldAik')),
  };
}

// Held rosters.

const TRUNCATED = 1;
const CLOSED_BY_LINK = 2;
const HK_IDS_TRUNCATED = 4;

const heldRosterBytes = ({ devices, hkIds }: HeldRoster): number =>
  71 + 56 * devices.length + SECRET_HK_ID_BYTES * hkIds.length;

export const carriedRosters = ({ heldRosters = [] }: CarriedPin): readonly HeldRoster[] =>
  heldRosters.slice(-SECRET_HELD_ROSTERS_CARRIED_MAX);

/** An upper bound: a contact's held rosters travel without their hidden keys. */
export const carriedPinV2Bytes = (pin: CarriedPin): number =>
  carriedRosters(pin).reduce((sum, held) => sum + heldRosterBytes(held), carriedPinBytes(pin) + 1);

export function encodeHeldRoster(held: HeldRoster): Bytes {
  const { devices, hkIds } = held;
  provision(devices.length <= SECRET_HELD_ROSTER_DEVICES_MAX, 'held roster devices');
  provision(hkIds.length <= SECRET_HELD_ROSTER_HK_IDS_MAX, 'held roster hkIds');
  const distinct = new Set(devices.map((device) => device.sdId)).size;
  provision(distinct === devices.length, 'held roster duplicate sdId');
  return concat(
    fromB64(held.aikPub, 32, 'aikPub'),
    u32be(held.finalEpoch),
    fromB64(held.finalHash, 32, 'finalHash'),
    Uint8Array.of(
      (held.truncated ? TRUNCATED : 0) |
        (held.closedByLink ? CLOSED_BY_LINK : 0) |
        (held.hkIdsTruncated ? HK_IDS_TRUNCATED : 0),
      devices.length,
    ),
    ...devices.map(heldDeviceBytes).sort(compareBytes),
    Uint8Array.of(hkIds.length),
    ...hkIds.map((hkId) => fromB64(hkId, SECRET_HK_ID_BYTES, 'hkId')),
  );
}

/** Begins with the device's id, so that the entries sort by it. */
const heldDeviceBytes = ({ sdId, edPub, addedEpoch, removedEpoch }: HeldRosterDevice): Bytes =>
  concat(
    fromB64(sdId, SECRET_SDID_BYTES, 'sdId'),
    fromB64(edPub, 32, 'edPub'),
    u32be(addedEpoch),
    u32be(removedEpoch),
  );

export function readHeldRoster(reader: Reader): HeldRoster {
  const aikPub = readIdentity(reader, 'held aikPub');
  const finalEpoch = reader.u32();
  const finalHash = b64u(reader.take(32));
  const flags = reader.u8();
  provision(flags < 2 * HK_IDS_TRUNCATED, 'held roster flags');
  const deviceCount = reader.u8();
  provision(deviceCount <= SECRET_HELD_ROSTER_DEVICES_MAX, 'held devices');
  let before = new Uint8Array();
  const devices = Array.from({ length: deviceCount }, () => {
    const sdId = reader.take(SECRET_SDID_BYTES);
    provision(compareBytes(before, sdId) < 0, 'held order');
    before = sdId;
    const edPub = reader.take(32);
    provision(sdIdOf(edPub) === b64u(sdId), 'held sdId');
    return { sdId: b64u(sdId), edPub: b64u(edPub), addedEpoch: reader.u32(), removedEpoch: reader.u32() };
  });
  const hkIdCount = reader.u8();
  provision(hkIdCount <= SECRET_HELD_ROSTER_HK_IDS_MAX, 'held hkIds');
  return {
    aikPub,
    finalEpoch,
    finalHash,
    truncated: (flags & TRUNCATED) !== 0,
    closedByLink: (flags & CLOSED_BY_LINK) !== 0,
    hkIdsTruncated: (flags & HK_IDS_TRUNCATED) !== 0,
    devices,
    hkIds: Array.from({ length: hkIdCount }, () => b64u(reader.take(SECRET_HK_ID_BYTES))),
  };
}

export function decodeHeldRoster(bytes: Uint8Array): HeldRoster {
  const reader = new Reader(bytes, 'bad-provision');
  const held = readHeldRoster(reader);
  reader.end();
  return held;
}
