// Device rosters of version 2: they also say how each device joined, and list the account's hidden key and
// recovery entry. Reads both versions.
import { sha256 } from '../../platform/crypto/crypto';
import {
  type Bytes,
  b64u,
  bytesEqual,
  concat,
  decodeB64,
  fromB64,
  isWholeNumber,
  lp,
  Reader,
  U32_MAX,
  u32be,
  u64be,
} from '../bytes';
import { demand, orNull } from '../errors';
import {
  aikPubOf,
  isAcceptableSigningPub,
  isCanonicalX25519Pub,
  SECRET_SIG_BYTES,
  signCtx,
  verifyCtx,
} from '../keys';
import { isSecretUserId } from '../labels';
import {
  SECRET_HK_ID_BYTES,
  SECRET_MAX_DEVICES,
  SECRET_ROSTER_V2_B64_MAX,
  SECRET_ROSTER_V2_MAX_BYTES,
} from '../limits';
import { checkDevice, deviceBytes, inRosterOrder, readDevice, sameDevice } from './rosterDevice';
import type {
  HkEntry,
  OpenedRoster,
  RecoveryEntry,
  RosterDevice,
  RosterHead,
  RosterHeadV2,
  SecretRosterV2,
  SignedRoster,
  SuccessorChange,
} from './rosterTypes';
import {
  CTX_ROSTER,
  checkLinksToHead,
  decodeRoster,
  devicesMissing,
  ROSTER_VERSION,
  readRoster,
  rosterHash,
  rosterTextBytes,
  ZERO_HASH_B64,
} from './rosterV1';

export { ZERO_HASH_B64 };

export const ROSTER_V2_VERSION = 2;
export const CTX_ROSTER_V2 = 'ocojpopr-tuzjoa-zbhicn-u4';
export const CTX_HK_ID = 'mk-nj-pc-r2';

/** How a device joined. */
export const VIA = {
  /** Carried over when the chain was upgraded from version 1. */
  legacy: 0,
  /** The device that started the chain. */
  first: 1,
  scan: 2,
  code: 3,
  link: 4,
  pair: 5,
  sas: 6,
  /** The device restored the account from its recovery code. */
  recovery: 7,
} as const;
export const VIA_MAX = VIA.recovery;

const LINKED_FLAG = 1;
const RESTORED_FLAG = 2;

/** The id of a hidden key, given as bytes or text. */
export function hkIdOf(hkPub: Uint8Array | string): string {
  const bytes = typeof hkPub === 'string' ? fromB64(hkPub, 32, 'hkPub') : hkPub;
  return b64u(sha256(concat(lp(CTX_HK_ID), bytes)).subarray(0, SECRET_HK_ID_BYTES));
}

export const hkPubsOf = ({ hk }: SecretRosterV2): string[] => (hk ? [hk.hkPub] : []);

function checkFlags({ linkedStart, restoredStart, epoch, prevHash }: SecretRosterV2): void {
  const booleans = typeof linkedStart === 'boolean' && typeof restoredStart === 'boolean';
  demand(booleans, 'bad-roster', 'flags');
  demand(epoch === 1 || !(linkedStart || restoredStart), 'bad-roster', 'start flags only at epoch 1');
  demand(linkedStart || !restoredStart, 'bad-roster', 'restored without linked');
  const startsAlone = epoch === 1 && !linkedStart;
  demand((prevHash === ZERO_HASH_B64) === startsAlone, 'bad-roster', 'prevHash vs epoch and flags');
}

function hkBytes({ hkPub, hkEpoch }: HkEntry, rosterEpoch: number): Bytes {
  const key = fromB64(hkPub, 32, 'hkPub');
  demand(isCanonicalX25519Pub(key), 'bad-roster', 'hkPub not acceptable');
  demand(isWholeNumber(hkEpoch, 1, rosterEpoch), 'bad-roster', 'hkEpoch');
  return concat(key, u32be(hkEpoch));
}

function recoveryBytes(entry: RecoveryEntry, rosterEpoch: number): Bytes {
  const recPub = fromB64(entry.recPub, 32, 'recPub');
  const recAuthPub = fromB64(entry.recAuthPub, 32, 'recAuthPub');
  demand(isCanonicalX25519Pub(recPub), 'bad-roster', 'recPub not acceptable');
  demand(isAcceptableSigningPub(recAuthPub), 'bad-roster', 'recAuthPub not acceptable');
  demand(isWholeNumber(entry.recAddedEpoch, 1, rosterEpoch), 'bad-roster', 'recAddedEpoch');
  return concat(recPub, recAuthPub, u64be(entry.recAddedAt), u32be(entry.recAddedEpoch));
}

function checkKeysDiffer({ aikPub, devices, hk, recovery }: SecretRosterV2): void {
  const xKeys = devices.map((device) => device.xPub);
  if (hk) xKeys.push(hk.hkPub);
  if (recovery) xKeys.push(recovery.recPub);
  demand(new Set(xKeys).size === xKeys.length, 'bad-roster', 'duplicate X25519 key');
  const signingKeys = [aikPub, ...devices.map((device) => device.edPub)];
  demand(!recovery || !signingKeys.includes(recovery.recAuthPub), 'bad-roster', 'recAuthPub reused');
}

export function encodeRosterV2(roster: SecretRosterV2): Bytes {
  const { userId, epoch, devices, hk, recovery } = roster;
  demand(isSecretUserId(userId), 'bad-roster', 'userId');
  const aikPub = fromB64(roster.aikPub, 32, 'aikPub');
  demand(isAcceptableSigningPub(aikPub), 'bad-roster', 'aikPub not acceptable');
  demand(isWholeNumber(epoch, 1, U32_MAX), 'bad-roster', 'epoch');
  const prevHash = fromB64(roster.prevHash, 32, 'prevHash');
  checkFlags(roster);
  demand(Array.isArray(devices) && devices.length <= SECRET_MAX_DEVICES, 'bad-roster', 'device count');
  const checked = devices.map((device) => {
    const entry = checkDevice(device, epoch);
    demand(isWholeNumber(device.via, 0, VIA_MAX), 'bad-roster', 'via');
    return entry;
  });
  const listed = inRosterOrder(checked);
  demand(!hk === (listed.length === 0), 'bad-roster', 'history entry vs n');
  const hkPart = hk ? hkBytes(hk, epoch) : null;
  const recoveryPart = recovery ? recoveryBytes(recovery, epoch) : null;
  checkKeysDiffer(roster);
  const bytes = concat(
    Uint8Array.of(ROSTER_V2_VERSION),
    lp(userId),
    aikPub,
    u32be(epoch),
    prevHash,
    Uint8Array.of(
      (roster.linkedStart ? LINKED_FLAG : 0) | (roster.restoredStart ? RESTORED_FLAG : 0),
      listed.length,
    ),
    ...listed.flatMap((entry) => [deviceBytes(entry), Uint8Array.of(entry.device.via!)]),
    ...[hkPart, recoveryPart].flatMap((part) => (part ? [Uint8Array.of(1), part] : [Uint8Array.of(0)])),
  );
  demand(bytes.length <= SECRET_ROSTER_V2_MAX_BYTES, 'bad-roster', 'too long');
  return bytes;
}

function readFlag(reader: Reader, message: string): boolean {
  const flag = reader.u8();
  demand(flag <= 1, 'bad-roster', message);
  return flag === 1;
}

/** Reads the bytes without checking the values. */
function readRosterV2(bytes: Uint8Array): SecretRosterV2 {
  demand(bytes.length <= SECRET_ROSTER_V2_MAX_BYTES, 'bad-roster', 'too long');
  const reader = new Reader(bytes);
  demand(reader.u8() === ROSTER_V2_VERSION, 'bad-roster', 'version');
  const userId = reader.str();
  const aikPub = b64u(reader.take(32));
  const epoch = reader.u32();
  const prevHash = b64u(reader.take(32));
  const flags = reader.u8();
  demand(flags <= (LINKED_FLAG | RESTORED_FLAG), 'bad-roster', 'unknown flags');
  const roster: SecretRosterV2 = {
    userId,
    aikPub,
    epoch,
    prevHash,
    linkedStart: (flags & LINKED_FLAG) !== 0,
    restoredStart: (flags & RESTORED_FLAG) !== 0,
    devices: Array.from({ length: reader.u8() }, () => ({ ...readDevice(reader), via: reader.u8() })),
    hk: readFlag(reader, 'history flag') ? { hkPub: b64u(reader.take(32)), hkEpoch: reader.u32() } : null,
    recovery: readFlag(reader, 'recovery flag')
      ? {
          recPub: b64u(reader.take(32)),
          recAuthPub: b64u(reader.take(32)),
          recAddedAt: reader.u64(),
          recAddedEpoch: reader.u32(),
        }
      : null,
  };
  reader.end();
  return roster;
}

export function decodeRosterV2(bytes: Uint8Array, roster = readRosterV2(bytes)): SecretRosterV2 {
  demand(bytesEqual(encodeRosterV2(roster), bytes), 'bad-roster', 'not canonical');
  return roster;
}

export function signRosterV2(roster: SecretRosterV2, aik: Uint8Array): SignedRoster {
  const bytes = encodeRosterV2(roster);
  demand(b64u(aikPubOf(aik)) === roster.aikPub, 'bad-input', 'AIK does not match the roster');
  return { roster: b64u(bytes), sig: b64u(signCtx(aik, CTX_ROSTER_V2, bytes)) };
}

export const isRosterV2B64Shape = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= SECRET_ROSTER_V2_B64_MAX;

/** 0 for a text that holds no roster. */
export const rosterVersionOf = (text: string): number => decodeB64(text)?.[0] ?? 0;

/** A roster as read from its text, unchecked. */
interface ReadRoster {
  readonly bytes: Bytes;
  readonly v2: SecretRosterV2 | undefined;
  readonly signingKeys: readonly Bytes[];
}

// Opened rosters are cached: each costs milliseconds, and a page holds up to 16. `openingSteps` opens them ahead.
const openedBefore = new WeakMap<SignedRoster, OpenedRoster>();

export function openAnyRoster(signed: SignedRoster, userId?: string, read?: ReadRoster): OpenedRoster {
  const known = signed && openedBefore.get(signed);
  const opened = known ?? readAnyRoster(signed, read);
  const { roster, version, bytes } = opened;
  demand(userId === undefined || roster.userId === userId, 'bad-roster', 'roster names another account');
  if (known) return known;
  const sig = fromB64(signed.sig, SECRET_SIG_BYTES, 'sig');
  const label = version === ROSTER_VERSION ? CTX_ROSTER : CTX_ROSTER_V2;
  demand(verifyCtx(fromB64(roster.aikPub, 32, 'aikPub'), sig, label, bytes), 'bad-sig', 'roster signature');
  openedBefore.set(signed, opened);
  return opened;
}

/** Opens a roster without verifying its signature. */
function readAnyRoster(signed: SignedRoster, read?: ReadRoster): OpenedRoster {
  const bytes = read?.bytes ?? rosterTextBytes(signed?.roster, SECRET_ROSTER_V2_B64_MAX);
  fromB64(signed.sig, SECRET_SIG_BYTES, 'sig');
  const hash = rosterHash(bytes);
  return bytes[0] === ROSTER_VERSION
    ? { version: ROSTER_VERSION, roster: decodeRoster(bytes), bytes, hash }
    : { version: ROSTER_V2_VERSION, roster: decodeRosterV2(bytes, read?.v2), bytes, hash };
}

/** Opens a roster in steps of one costly operation each. A bad one is left for `openAnyRoster` to refuse. */
export function* openingSteps(signed: SignedRoster): Generator<void> {
  const read = orNull(() => readUnchecked(signed));
  if (!read) return;
  for (const key of read.signingKeys) yield void isAcceptableSigningPub(key);
  yield void orNull(() => openAnyRoster(signed, undefined, read));
}

function readUnchecked(signed: SignedRoster): ReadRoster {
  const bytes = rosterTextBytes(signed?.roster, SECRET_ROSTER_V2_B64_MAX);
  const v2 = bytes[0] === ROSTER_VERSION ? undefined : readRosterV2(bytes);
  const { aikPub, devices } = v2 ?? readRoster(bytes);
  const keys = [aikPub, ...devices.map((device) => device.edPub)];
  return { bytes, v2, signingKeys: keys.map((key) => fromB64(key, 32, 'key')) };
}

// Chain rules. `everListed` holds every hidden key that the account ever listed, as key or id.

function rule(holds: boolean, message: string): asserts holds {
  demand(holds, 'bad-chain', message);
}

const wasListed = (everListed: ReadonlySet<string>, hkPub: string): boolean =>
  everListed.has(hkPub) || everListed.has(hkIdOf(hkPub));

export const sameDeviceV2 = (a: RosterDevice, b: RosterDevice): boolean =>
  sameDevice(a, b) && a.via === b.via;

const sameRecoveryKeys = (a: RecoveryEntry, b: RecoveryEntry): boolean =>
  a.recPub === b.recPub && a.recAuthPub === b.recAuthPub && a.recAddedAt === b.recAddedAt;

export const sameRecovery = (a: RecoveryEntry | null, b: RecoveryEntry | null): boolean =>
  a && b ? sameRecoveryKeys(a, b) && a.recAddedEpoch === b.recAddedEpoch : a === b;

/** A recovery entry carried into a new identity counts from its first epoch. */
const isCarriedRecovery = (entry: RecoveryEntry, before: RecoveryEntry | null): boolean =>
  before !== null && sameRecoveryKeys(entry, before) && entry.recAddedEpoch === 1;

const byId = (devices: readonly RosterDevice[]): ReadonlyMap<string, RosterDevice> =>
  new Map(devices.map((device) => [device.sdId, device]));

/** The first roster of a brand-new identity. */
export function checkChainStartV2(start: SecretRosterV2): void {
  const { epoch, prevHash, linkedStart, restoredStart, devices, hk, recovery } = start;
  rule(
    epoch === 1 && prevHash === ZERO_HASH_B64 && !linkedStart && !restoredStart,
    'an unlinked chain starts at epoch 1, flags 0, no prevHash',
  );
  const [minting] = devices;
  rule(
    devices.length === 1 && minting!.addedEpoch === 1 && minting!.via === VIA.first,
    'a chain starts with exactly its minting device, via first',
  );
  rule(hk?.hkEpoch === 1, 'a chain start lists HK₁');
  rule(!recovery || recovery.recAddedEpoch === 1, 'recAddedEpoch at a chain start');
}

/** The first roster of an identity that replaces the head's and keeps some of its devices. */
export function checkLinkedStart(
  start: SecretRosterV2,
  head: RosterHeadV2,
  everListed: ReadonlySet<string>,
): void {
  const { hk, recovery } = start;
  rule(start.epoch === 1 && start.linkedStart && !start.restoredStart, 'a linked start is epoch 1, flags 1');
  rule(start.prevHash === head.hash, 'a linked start names its head');
  rule(start.prevHash !== ZERO_HASH_B64, 'a linked start has a prevHash');
  rule(start.userId === head.roster.userId, 'another account');
  rule(start.aikPub !== head.roster.aikPub, 'a linked start changes the AIK');
  rule(start.devices.length > 0, 'a linked start keeps a device');
  const before = byId(head.roster.devices);
  for (const device of start.devices) {
    const carried = before.get(device.sdId);
    rule(carried !== undefined, 'a linked start never adds a device');
    rule(sameDeviceV2(device, { ...carried, addedEpoch: 1 }), 'a carried device changed');
  }
  rule(hk?.hkEpoch === 1, 'a linked start lists HK at 1');
  rule(!wasListed(everListed, hk.hkPub), 'an HK never returns');
  rule(
    !recovery || isCarriedRecovery(recovery, head.roster.recovery),
    'a linked start never introduces a recovery entry',
  );
}

/** The first roster of an identity made by restoring an account that had no device left. */
export function checkRestoredStart(
  start: SecretRosterV2,
  head: RosterHeadV2,
  everListed: ReadonlySet<string>,
): void {
  const { devices, hk, recovery } = start;
  rule(start.epoch === 1 && start.linkedStart && start.restoredStart, 'a restored start is epoch 1, flags 3');
  rule(start.prevHash === head.hash, 'a restored start names its head');
  rule(start.userId === head.roster.userId, 'another account');
  rule(start.aikPub !== head.roster.aikPub, 'a restored start changes the AIK');
  rule(head.roster.devices.length === 0, 'a restored start follows an empty head only');
  rule(head.roster.recovery !== null, 'a restored start needs the head’s recovery entry');
  const [restoring] = devices;
  rule(
    devices.length === 1 && restoring!.via === VIA.recovery && restoring!.addedEpoch === 1,
    'a restored start lists exactly the restoring device',
  );
  rule(
    recovery !== null && isCarriedRecovery(recovery, head.roster.recovery),
    'a restored start keeps the recovery entry',
  );
  rule(hk?.hkEpoch === 1 && !wasListed(everListed, hk.hkPub), 'a restored start lists a new HK at 1');
}

/** The first version-2 roster after a version-1 head. */
export function checkUpgradeSuccessor(head: RosterHead, next: SecretRosterV2): void {
  checkLinksToHead(head, next);
  rule(!next.linkedStart && !next.restoredStart, 'flags');
  rule(next.devices.length === head.devices.length, 'an upgrade adds or removes nobody');
  const before = byId(head.devices);
  rule(
    next.devices.every((device) => {
      const carried = before.get(device.sdId);
      return carried !== undefined && device.via === VIA.legacy && sameDevice(device, carried);
    }),
    'an upgrade carries the v1 head byte for byte, via 0',
  );
  rule(next.hk?.hkEpoch === next.epoch, 'an upgrade lists HK₁ at its epoch');
  rule(!next.recovery || next.recovery.recAddedEpoch === next.epoch, 'recAddedEpoch');
}

function recoveryChange(
  before: RecoveryEntry | null,
  after: RecoveryEntry | null,
  epoch: number,
): SuccessorChange['recovery'] {
  if (!after) return before ? 'removed' : 'none';
  if (sameRecovery(before, after)) return 'kept';
  rule(
    !before || (before.recPub !== after.recPub && before.recAuthPub !== after.recAuthPub),
    'recPub and recAuthPub change together or not at all',
  );
  rule(after.recAddedEpoch === epoch, 'recAddedEpoch');
  return before ? 'replaced' : 'added';
}

/** Whether the hidden key was replaced; throws when that breaks a rule. */
function hkRotation(
  before: HkEntry | null,
  after: HkEntry | null,
  epoch: number,
  everListed: ReadonlySet<string>,
): boolean {
  rule(before !== null && after !== null, 'history entry');
  if (before.hkPub === after.hkPub) {
    rule(before.hkEpoch === after.hkEpoch, 'hkEpoch changed alone');
    return false;
  }
  rule(after.hkEpoch === epoch, 'a new HK is listed at its epoch');
  rule(!wasListed(everListed, after.hkPub), 'an HK never returns');
  return true;
}

/** `removedIds` holds every device that this chain ever dropped. */
export function checkSuccessorV2(
  { roster: head, hash }: RosterHeadV2,
  next: SecretRosterV2,
  removedIds: ReadonlySet<string>,
  everListed: ReadonlySet<string>,
): SuccessorChange {
  checkLinksToHead({ ...head, hash }, next);
  rule(!next.linkedStart && !next.restoredStart, 'flags');
  const before = byId(head.devices);
  for (const device of next.devices) {
    const kept = before.get(device.sdId);
    if (kept) {
      rule(sameDeviceV2(kept, device), 'a kept device changed');
      continue;
    }
    rule(device.addedEpoch === next.epoch, 'new device addedEpoch');
    rule(isWholeNumber(device.via, VIA.scan, VIA_MAX), 'an added device names how it was added');
    rule(!removedIds.has(device.sdId), 'a removed device came back');
  }
  const added = devicesMissing(next.devices, head.devices);
  const removed = devicesMissing(head.devices, next.devices);
  const recovery = recoveryChange(head.recovery, next.recovery, next.epoch);
  if (next.devices.length === 0) {
    rule(next.hk === null, 'an empty roster lists no HK');
    rule(recovery === 'kept' || recovery === 'none', 'an empty roster keeps the recovery entry');
    return { added, removed, hkRotated: true, recovery };
  }
  const hkRotated = hkRotation(head.hk, next.hk, next.epoch, everListed);
  const mustRotate = removed.length > 0 || recovery === 'removed' || recovery === 'replaced';
  rule(hkRotated || !mustRotate, 'this change must rotate the HK');
  return { added, removed, hkRotated, recovery };
}
