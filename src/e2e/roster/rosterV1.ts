// Device rosters of version 1: their canonical bytes, signature, hash, and the rules of their chain.
import { sha256 } from '../../platform/crypto/crypto';
import {
  type Bytes,
  b64u,
  bytesEqual,
  concat,
  decodeB64,
  fromB64,
  isCanonicalB64,
  isWholeNumber,
  lp,
  Reader,
  U32_MAX,
  u32be,
} from '../bytes';
import { demand } from '../errors';
import { aikPubOf, isAcceptableSigningPub, SECRET_SIG_BYTES, signCtx, verifyCtx } from '../keys';
import { isSecretUserId } from '../labels';
import { SECRET_MAX_DEVICES, SECRET_ROSTER_B64_MAX, SECRET_ROSTER_MAX_BYTES } from '../limits';
import { checkDevice, deviceBytes, inRosterOrder, readDevice, sameDevice } from './rosterDevice';
import type { OpenedRosterV1, RosterDevice, RosterHead, SecretRoster, SignedRoster } from './rosterTypes';

export const ROSTER_VERSION = 1;
export const CTX_ROSTER = 'lgmlgcql-hdktoa-gydlya-h0';
/** The `prevHash` of a roster that has no predecessor. */
export const ZERO_HASH_B64 = 'A'.repeat(43);

export const rosterHash = (bytes: Uint8Array): string => b64u(sha256(bytes));

export function encodeRoster(roster: SecretRoster): Bytes {
  const { userId, epoch, devices } = roster;
  demand(isSecretUserId(userId), 'bad-roster', 'userId');
  const aikPub = fromB64(roster.aikPub, 32, 'aikPub');
  demand(isAcceptableSigningPub(aikPub), 'bad-roster', 'aikPub not acceptable');
  demand(isWholeNumber(epoch, 1, U32_MAX), 'bad-roster', 'epoch');
  const prevHash = fromB64(roster.prevHash, 32, 'prevHash');
  demand((roster.prevHash === ZERO_HASH_B64) === (epoch === 1), 'bad-roster', 'prevHash vs epoch');
  demand(Array.isArray(devices) && devices.length <= SECRET_MAX_DEVICES, 'bad-roster', 'device count');
  const listed = inRosterOrder(devices.map((device) => checkDevice(device, epoch)));
  const xPubs = new Set(listed.map(({ device }) => device.xPub));
  demand(xPubs.size === listed.length, 'bad-roster', 'duplicate xPub');
  const bytes = concat(
    Uint8Array.of(ROSTER_VERSION),
    lp(userId),
    aikPub,
    u32be(epoch),
    prevHash,
    Uint8Array.of(listed.length),
    ...listed.map(deviceBytes),
  );
  demand(bytes.length <= SECRET_ROSTER_MAX_BYTES, 'bad-roster', 'too long');
  return bytes;
}

/** Reads the bytes without checking the values. */
export function readRoster(bytes: Uint8Array): SecretRoster {
  demand(bytes.length <= SECRET_ROSTER_MAX_BYTES, 'bad-roster', 'too long');
  const reader = new Reader(bytes);
  demand(reader.u8() === ROSTER_VERSION, 'bad-roster', 'version');
  const roster: SecretRoster = {
    userId: reader.str(),
    aikPub: b64u(reader.take(32)),
    epoch: reader.u32(),
    prevHash: b64u(reader.take(32)),
    devices: Array.from({ length: reader.u8() }, () => readDevice(reader)),
  };
  reader.end();
  return roster;
}

export function decodeRoster(bytes: Uint8Array): SecretRoster {
  const roster = readRoster(bytes);
  demand(bytesEqual(encodeRoster(roster), bytes), 'bad-roster', 'not canonical');
  return roster;
}

export function signRoster(roster: SecretRoster, aik: Uint8Array): SignedRoster {
  demand(b64u(aikPubOf(aik)) === roster.aikPub, 'bad-input', 'AIK does not match the roster');
  const bytes = encodeRoster(roster);
  return { roster: b64u(bytes), sig: b64u(signCtx(aik, CTX_ROSTER, bytes)) };
}

export function rosterTextBytes(text: unknown, maxLength: number): Bytes {
  demand(typeof text === 'string' && text.length <= maxLength, 'bad-roster', 'roster shape');
  const bytes = decodeB64(text);
  demand(bytes !== null, 'bad-roster', 'roster not base64url');
  demand(isCanonicalB64(text), 'bad-roster', 'roster not canonical base64url');
  return bytes;
}

export function openSignedRoster(signed: SignedRoster, userId?: string): OpenedRosterV1 {
  const bytes = rosterTextBytes(signed?.roster, SECRET_ROSTER_B64_MAX);
  const roster = decodeRoster(bytes);
  demand(userId === undefined || roster.userId === userId, 'bad-roster', 'roster names another account');
  const sig = fromB64(signed.sig, SECRET_SIG_BYTES, 'sig');
  const aikPub = fromB64(roster.aikPub, 32, 'aikPub');
  demand(verifyCtx(aikPub, sig, CTX_ROSTER, bytes), 'bad-sig', 'roster signature');
  return { version: ROSTER_VERSION, roster, bytes, hash: rosterHash(bytes) };
}

export function checkChainStart({ epoch, prevHash, devices }: SecretRoster): void {
  demand(epoch === 1 && prevHash === ZERO_HASH_B64, 'bad-chain', 'a chain starts at epoch 1');
  demand(
    devices.length === 1 && devices[0]!.addedEpoch === 1,
    'bad-chain',
    'a chain starts with exactly its minting device',
  );
}

/** The rules for every successor, whatever its version and the head's. */
export function checkLinksToHead(head: RosterHead, next: SecretRoster): void {
  demand(next.aikPub === head.aikPub, 'bad-chain', 'AIK changed without a reset');
  demand(head.devices.length > 0, 'bad-chain', 'an empty roster is final');
  demand(next.epoch === head.epoch + 1, 'bad-chain', 'epoch is not head + 1');
  demand(next.prevHash === head.hash, 'bad-chain', 'prevHash does not link');
}

/** Devices of `from` that `than` does not list. */
export function devicesMissing(from: readonly RosterDevice[], than: readonly RosterDevice[]): RosterDevice[] {
  const listed = new Set(than.map((device) => device.sdId));
  return from.filter((device) => !listed.has(device.sdId));
}

/** `removedIds` holds every device that this chain ever dropped. */
export function checkSuccessor(
  head: RosterHead,
  next: SecretRoster,
  removedIds: ReadonlySet<string>,
): { added: RosterDevice[]; removed: RosterDevice[] } {
  checkLinksToHead(head, next);
  const before = new Map(head.devices.map((device) => [device.sdId, device]));
  for (const device of next.devices) {
    const kept = before.get(device.sdId);
    if (kept) demand(sameDevice(kept, device), 'bad-chain', 'a kept device changed');
    else {
      demand(device.addedEpoch === next.epoch, 'bad-chain', 'new device addedEpoch');
      demand(!removedIds.has(device.sdId), 'bad-chain', 'a removed device came back');
    }
  }
  return {
    added: devicesMissing(next.devices, head.devices),
    removed: devicesMissing(head.devices, next.devices),
  };
}
