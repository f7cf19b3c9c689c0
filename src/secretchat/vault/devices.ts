// Taking devices off the account: one that is no longer used, lost ones that may still hold its identity, and this one.
import { b64u, wipe } from '../../e2e/bytes';
import { generateHk, hkFromSecret } from '../../e2e/devices/hiddenKeys';
import { aikPubOf, generateAik } from '../../e2e/keys';
import { pinHkListing } from '../../e2e/roster/pin';
import type { RosterDevice, SecretRosterV2 } from '../../e2e/roster/rosterTypes';
import { signRoster } from '../../e2e/roster/rosterV1';
import { signRosterV2 } from '../../e2e/roster/rosterV2';
import { signResetLink } from '../../e2e/roster/statements';
import type { VaultCore } from './core';
import { type Connection, claimFor } from './identity/identity';
import { UNLISTED_KEY_GRACE_MS } from './identity/ownPageWalk';
import { withPendingHk } from './pendingHks';
import {
  bundleOf,
  hashOf,
  keepSigned,
  nextKey,
  openedRetained,
  publishV2,
  readNextKey,
  sealsFor,
  signedOn,
  successorOn,
  withRefused,
} from './publish';
import {
  certified,
  disowned,
  type IdentityHolder,
  retirePending,
  type SignedSuccessor,
  sdIdOf,
  secretBytes,
} from './record';
import type { ListedSecretDevice, LostReset, RosterPublication, SecretDeviceInfo } from './types';

const shown = ({ label, platform }: RosterDevice): SecretDeviceInfo => ({ label, platform });

const idsOf = (devices: readonly { readonly sdId: string }[]): string[] =>
  devices.map((device) => device.sdId);

/** The next roster of version 1, signed once for each head. */
export async function publishV1(
  core: VaultCore,
  record: IdentityHolder,
  devices: readonly RosterDevice[],
): Promise<RosterPublication | null> {
  const { userId, ownPin } = record;
  const key = nextKey(devices, null);
  const held = signedOn(record, ownPin, key);
  if (held === 'wait' || disowned(record)) return null;
  if (held) return held.frame;
  const { aikPub, epoch, rosterHash } = ownPin;
  const aikSk = secretBytes(record.aikSk);
  const frame = signRoster({ userId, aikPub, epoch: epoch + 1, prevHash: rosterHash, devices }, aikSk);
  wipe(aikSk);
  await keepSigned(core, userId, ownPin, key, frame);
  return frame;
}

const publishWithout = (
  core: VaultCore,
  record: IdentityHolder,
  sdIds: readonly string[],
  options?: { readonly keepHk: boolean },
): Promise<RosterPublication | null> => {
  const devices = record.ownPin.devices.filter((device) => !sdIds.includes(device.sdId));
  return record.ownPin.v2
    ? publishV2(core, record, { devices, rotate: true, ...options })
    : publishV1(core, record, devices);
};

export async function removeDevice(
  core: VaultCore,
  userId: string,
  sdId: string,
): Promise<RosterPublication | null> {
  const record = await core.load(userId);
  if (!certified(record) || sdId === sdIdOf(record)) return null;
  const device = record.ownPin.devices.find((entry) => entry.sdId === sdId);
  if (!device) return null;
  const { toRemove = [] } = record;
  if (toRemove.some((entry) => entry.sdId === sdId)) return publishWithout(core, record, idsOf(toRemove));
  if (!(await core.asks({ kind: 'remove', ...shown(device) }))) return null;
  const next = { ...record, toRemove: [...toRemove, { sdId, ...shown(device) }] };
  await core.save(next);
  return publishWithout(core, next, idsOf(next.toRemove));
}

/** The removals that have not landed; all of them when this device no longer speaks for the account and can't tell. */
export async function removalsLeft(core: VaultCore, userId: string): Promise<readonly ListedSecretDevice[]> {
  const record = await core.load(userId);
  const toRemove = record?.toRemove ?? [];
  if (!certified(record)) return toRemove;
  const listed = new Set(idsOf(record.ownPin.devices));
  return toRemove.filter(({ sdId }) => listed.has(sdId));
}

/** Stops trying to remove the devices; the person knows that they stay. */
export async function giveUpRemovals(core: VaultCore, userId: string): Promise<void> {
  const record = await core.load(userId);
  if (record?.toRemove) await core.save({ ...record, toRemove: undefined });
}

/** "local" when there is nothing to publish. */
export async function removeSelf(
  core: VaultCore,
  userId: string,
): Promise<RosterPublication | 'local' | null> {
  const record = await core.load(userId);
  if (!certified(record)) return null;
  const lastDevice = record.ownPin.devices.length === 1;
  const recoveryKey = !!record.ownPin.v2?.recovery;
  if (!(await core.asks({ kind: 'leave', lastDevice, recoveryKey }))) return null;
  core.leaveOk = { userId, at: core.now() };
  return (await publishWithout(core, record, [sdIdOf(record)], { keepHk: false })) ?? 'local';
}

// Changes that never landed.

/**
 * Whether a change may still be sent by itself, long after it was signed. That excludes a new recovery key, which the
 * person takes for failed and threw away; this phone's own removal; and an old newcomer, which has given up.
 */
function mayStillGo({ key, at = 0 }: SignedSuccessor, record: IdentityHolder, now: number): boolean {
  const { devices, v2 } = record.ownPin;
  const [sdIds, recPub] = readNextKey(key);
  const bringsRecovery = recPub !== null && recPub !== v2?.recovery?.recPub;
  const listed = new Set(idsOf(devices));
  const isOld = now - at > UNLISTED_KEY_GRACE_MS;
  return !bringsRecovery && sdIds.includes(sdIdOf(record)) && !(isOld && sdIds.some((id) => !listed.has(id)));
}

/**
 * The next change to send without asking: a signed one that never landed, or a removal that is still to be done. A
 * signed change that may no longer be sent is marked as refused.
 */
export async function heldNext(core: VaultCore, userId: string): Promise<RosterPublication | null> {
  const record = await core.load(userId);
  if (!certified(record) || disowned(record)) return null;
  const entry = successorOn(record, record.ownPin);
  const isOpen = !!entry && !entry.refused;
  if (isOpen && mayStillGo(entry, record, core.now())) return entry.frame;
  if (isOpen) await core.save(withRefused(record));
  // Another device may have changed the list since the removal was signed.
  const left = await removalsLeft(core, userId);
  if (left.length === 0) return null;
  return publishWithout(core, (await core.load(userId)) as IdentityHolder, idsOf(left));
}

// Lost devices.

/** A new identity for the kept devices, with everything that they need to follow. */
function resetWithout(
  core: VaultCore,
  record: IdentityHolder,
  kept: readonly RosterDevice[],
  revokeSdIds: readonly string[],
) {
  const { userId, ownPin } = record;
  const [aik, hkSk, oldAik] = [generateAik(), generateHk(), secretBytes(record.aikSk)];
  try {
    const roster: SecretRosterV2 = {
      userId,
      aikPub: b64u(aikPubOf(aik)),
      epoch: 1,
      prevHash: ownPin.rosterHash,
      linkedStart: true,
      restoredStart: false,
      devices: kept.map((device) => ({ ...device, addedEpoch: 1 })),
      hk: { hkPub: hkFromSecret(hkSk).hkPub, hkEpoch: 1 },
      recovery: null,
    };
    const signed = signRosterV2(roster, aik);
    const mine = sdIdOf(record);
    const reset: LostReset = {
      ...signed,
      link: signResetLink(oldAik, userId, roster.aikPub, hashOf(signed)),
      keys: {
        seals: sealsFor(
          roster,
          kept.filter((device) => device.sdId !== mine),
          { aikSk: aik, hkSk },
        ),
        ...bundleOf(roster, record.hk, pinHkListing(ownPin), mine),
        ...openedRetained(core, userId),
      },
      keptSdIds: idsOf(kept),
      revokeSdIds,
      prevHash: ownPin.rosterHash,
      aikPub: roster.aikPub,
      claimSig: '',
    };
    const pendingHk = {
      epoch: 1,
      hkPub: roster.hk!.hkPub,
      sk: b64u(hkSk),
      aikPub: roster.aikPub,
    };
    return { reset, pendingHk, aikSk: b64u(aik) };
  } finally {
    wipe(aik, hkSk, oldAik);
  }
}

export async function lostOrStolen(
  core: VaultCore,
  userId: string,
  connection: Connection,
  sdIds: readonly string[],
): Promise<LostReset | null> {
  const record = await core.load(userId);
  if (!certified(record) || !record.ownPin.v2 || disowned(record)) return null;
  const { devices, rosterHash } = record.ownPin;
  const gone = new Set(sdIds);
  const lost = devices.filter((device) => gone.has(device.sdId));
  if (lost.length === 0 || lost.length < gone.size || gone.has(sdIdOf(record))) return null;
  const kept = devices.filter((device) => !gone.has(device.sdId));
  const claimed = (reset: LostReset): LostReset => ({
    ...reset,
    claimSig: claimFor(userId, record, connection).sig,
  });
  const before = record.pendingLost;
  const isAgreed =
    !!before &&
    before.keptSdIds.join() === idsOf(kept).join() &&
    lost.every(({ sdId }) => before.revokeSdIds.includes(sdId));
  if (isAgreed && before.prevHash === rosterHash) return claimed(before);
  const question = { kind: 'lost', kept: kept.map(shown), lost: lost.map(shown) } as const;
  if (!isAgreed && !(await core.asks(question))) return null;
  const { reset, pendingHk, aikSk } = resetWithout(core, record, kept, [...gone]);
  const { roster, sig, link } = reset;
  await core.save({
    ...retirePending(record, core.now()),
    pendingAikSk: aikSk,
    pendingKind: 'reset',
    pendingRequest: { roster, sig, link },
    pendingLost: reset,
    pendingHks: withPendingHk(record.pendingHks, pendingHk),
  });
  return claimed(reset);
}

/** The devices that the person reported as lost and the account still lists: the server may not have got the report. */
export async function heldLost(core: VaultCore, userId: string): Promise<readonly string[]> {
  const record = await core.load(userId);
  if (!certified(record) || disowned(record)) return [];
  const listed = new Set(idsOf(record.ownPin.devices));
  return record.pendingLost?.revokeSdIds.filter((sdId) => listed.has(sdId)) ?? [];
}
