// The last steps of a restore: gathers the older hidden keys, and signs the roster that adds this device.
import { b64u, wipe } from '../../../e2e/bytes';
import { generateHk, hkFromSecret } from '../../../e2e/devices/hiddenKeys';
import { heldHkIds, pausingLoopSteps, toNextRequest } from '../../../e2e/devices/keychain';
import { recoveryAnchor, sealRecoveryBlob, signRestoreAuth } from '../../../e2e/devices/recovery';
import { inStretches } from '../../../e2e/inStretches';
import { aikPubOf, generateAik } from '../../../e2e/keys';
import { SECRET_LINKS_MAX } from '../../../e2e/limits';
import type { AnchorBlock, AnchorLink } from '../../../e2e/roster/anchor';
import { pinHkListing } from '../../../e2e/roster/pin';
import { rosterDeviceOf } from '../../../e2e/roster/rosterDevice';
import type { RosterPin, SecretRosterV2 } from '../../../e2e/roster/rosterTypes';
import { signRosterV2, VIA } from '../../../e2e/roster/rosterV2';
import { signResetLink } from '../../../e2e/roster/statements';
import type { VaultCore } from '../core';
import { type Connection, claimFor } from '../identity/identity';
import { mergeKeychain } from '../keychainWalk';
import { withPendingHk } from '../pendingHks';
import { bundleOf, hashOf, sealsFor } from '../publish';
import {
  aikPub,
  keysOf,
  NO_REMOVALS,
  type PendingHk,
  retirePending,
  type SecretVaultRecord,
  sdIdOf,
} from '../record';
import type { KeychainAnswer, KeychainStep, RestoreFrame, RestoreVerdict } from '../types';
import { liveRestore, type OpenedBlob, type RestoreRun, restoreEnd } from './restoreRun';

type OkVerdict = Extract<RestoreVerdict, { kind: 'ok' }>;

interface ReadyRun {
  readonly run: RestoreRun;
  readonly blob: OpenedBlob;
  readonly pin: RosterPin;
  readonly keychain: NonNullable<RestoreRun['walk']['keychain']>;
  readonly verdict: OkVerdict;
}

/** The run, if its walk ended well. */
function readyRun(run: RestoreRun | null | undefined): ReadyRun | null {
  if (!run?.blob) return null;
  const { blob, walk } = run;
  const { pin, keychain, verdict } = walk;
  return pin && keychain && verdict?.kind === 'ok' ? { run, blob, pin, keychain, verdict } : null;
}

export async function restoreKeychainStep(
  core: VaultCore,
  userId: string,
  step: KeychainStep,
): Promise<KeychainAnswer<{ readonly held: number }>> {
  // The run's timeout doesn't apply here, so that a long keychain walk is not cut off.
  const ready = readyRun(core.restores.get(userId));
  const record = await core.load(userId);
  if (!ready || !record) return { done: null };
  const { run, blob, pin, keychain, verdict } = ready;
  const { walk } = run;
  if ('begin' in step) {
    const hasHead = !verdict.stale || pin.devices.length === 0;
    walk.keychainSteps = pausingLoopSteps(keychain, {
      userId,
      mySdId: sdIdOf(record),
      head: hasHead ? hkFromSecret(blob.hkSk) : null,
      listing: walk.listing ?? { order: [], complete: false },
      canPut: false,
    });
  }
  if (!walk.keychainSteps) return { done: null };
  const answer = 'answer' in step ? step.answer : undefined;
  const next = await inStretches(toNextRequest(walk.keychainSteps, answer), core.clock);
  if ('ask' in next) return next;
  delete walk.keychainSteps;
  walk.keychain = mergeKeychain(keychain, next.result.keychain);
  return { done: { held: heldHkIds(walk.keychain).length } };
}

// The publication.

/** A restore that this phone signed on the same head before, with the key of its identity. */
function earlierRestore(
  { pendingHks = [], pendingAikSk, retired = [] }: SecretVaultRecord,
  { blob, pin }: ReadyRun,
) {
  const earlier = pendingHks.find(({ frame, prevHash }) => frame && prevHash === pin.rosterHash);
  if (!earlier?.frame) return null;
  const secrets = [b64u(blob.aikSk), pendingAikSk, ...retired.map((entry) => entry.pending && entry.aikSk)];
  const aikSk = secrets.find((secret) => secret && aikPub(secret) === earlier.aikPub) || null;
  return { aikSk, frame: earlier.frame };
}

interface Restored {
  readonly frame: RestoreFrame;
  readonly pendingHk: PendingHk;
  readonly aikSk: string;
}

/** What proves to the next restore that the identity is the account's own. `link` leads to a new identity. */
function anchorFor({ keys }: RestoreRun, blob: OpenedBlob, link: AnchorLink | null): AnchorBlock {
  const { userId, recPub, anchorAikPub, anchor, links } = blob;
  if (!link) return { recPub, anchorAikPub, anchor, links };
  if (links.length < SECRET_LINKS_MAX) return { recPub, anchorAikPub, anchor, links: [...links, link] };
  // There is no room for another link, so the recovery key vouches for the new identity itself.
  const { toAikPub } = link;
  return {
    recPub,
    anchorAikPub: toAikPub,
    anchor: recoveryAnchor(keys.anchorKey, userId, toAikPub, recPub),
    links: [],
  };
}

/** Adds this device to the account; begins a new identity when no device was left. */
function signRestore(
  core: VaultCore,
  record: SecretVaultRecord,
  { run, blob, pin, keychain, verdict }: ReadyRun,
  removeOthers: boolean,
): Restored {
  const { userId, label, platform } = record;
  const { empty } = verdict;
  const aik = empty ? generateAik() : new Uint8Array(blob.aikSk);
  const hkSk = generateHk();
  try {
    const epoch = empty ? 1 : pin.epoch + 1;
    const kept = removeOthers ? [] : pin.devices;
    const own = rosterDeviceOf(keysOf(record), label, platform, core.now(), epoch);
    const recovery = pin.v2!.recovery!;
    const roster: SecretRosterV2 = {
      userId,
      aikPub: b64u(aikPubOf(aik)),
      epoch,
      prevHash: pin.rosterHash,
      linkedStart: empty,
      restoredStart: empty,
      devices: [...kept, { ...own, via: VIA.recovery }],
      hk: { hkPub: hkFromSecret(hkSk).hkPub, hkEpoch: epoch },
      recovery: empty ? { ...recovery, recAddedEpoch: 1 } : recovery,
    };
    const signed = signRosterV2(roster, aik);
    const rosterHash = hashOf(signed);
    const link = empty
      ? {
          fromAikPub: blob.aikPub,
          toAikPub: roster.aikPub,
          toRosterHash: rosterHash,
          linkSig: signResetLink(blob.aikSk, userId, roster.aikPub, rosterHash),
        }
      : null;
    const block = anchorFor(run, blob, link);
    const frame: RestoreFrame = {
      ...signed,
      keys: {
        seals: sealsFor(roster, kept, { hkSk, anchor: block }),
        ...bundleOf(roster, keychain, run.walk.listing ?? pinHkListing(pin), own.sdId),
      },
      blob: sealRecoveryBlob({ userId, ...block, aikSk: aik, hkSk, epoch, rosterHash }),
      ...(link && { link: link.linkSig }),
      revokeSdIds: removeOthers ? pin.devices.map((device) => device.sdId) : [],
      rosterHash,
      claimSig: '',
      recAuthSig: '',
    };
    const pendingHk: PendingHk = {
      epoch,
      hkPub: roster.hk!.hkPub,
      sk: b64u(hkSk),
      frame,
      aikPub: roster.aikPub,
      prevHash: pin.rosterHash,
      anchor: block,
    };
    return { frame, pendingHk, aikSk: b64u(aik) };
  } finally {
    wipe(aik, hkSk);
  }
}

const pendingWith = (
  { frame, aikSk }: Pick<Restored, 'frame' | 'aikSk'>,
  { pin, keychain }: ReadyRun,
): Partial<SecretVaultRecord> => {
  const { roster, sig, link } = frame;
  return {
    ownPin: pin,
    pendingAikSk: aikSk,
    pendingKind: 'restore',
    pendingRequest: { roster, sig, ...(link && { link }) },
    hk: keychain,
    ...NO_REMOVALS,
  };
};

export async function restorePublish(
  core: VaultCore,
  userId: string,
  { sessionId, nonce }: Connection,
  oldClaims: readonly string[] = [],
): Promise<RestoreFrame | null> {
  const ready = readyRun(liveRestore(core, userId));
  const record = await core.load(userId);
  if (!ready || !record || record.aikSk) return null;
  const { run, pin, verdict } = ready;
  const signedFor = (frame: RestoreFrame): RestoreFrame => ({
    ...frame,
    claimSig: claimFor(userId, record, { sessionId, nonce }).sig,
    recAuthSig: signRestoreAuth(run.keys.recAuthSk, userId, sessionId, nonce, frame.rosterHash),
  });
  if (run.walk.frame) return signedFor(run.walk.frame);
  const now = core.now();
  const earlier = earlierRestore(record, ready);
  if (earlier) {
    const { aikSk, frame } = earlier;
    if (!aikSk) return null;
    run.walk.frame = frame;
    const base = record.pendingAikSk === aikSk ? record : retirePending(record, now);
    await core.save({
      ...base,
      ...pendingWith({ frame, aikSk }, ready),
      retired: base.retired?.filter((entry) => entry.aikSk !== aikSk),
      restoreSeed: record.restoreSeed ?? { pin, at: now },
    });
    return signedFor(frame);
  }
  const { label, platform } = record;
  const answer = await core.confirm({
    kind: 'restore',
    label,
    platform,
    others: verdict.others.map((device) => ({ label: device.label, platform: device.platform })),
    stale: verdict.stale,
    oldClaims: verdict.others.filter(({ sdId }) => oldClaims.includes(sdId)).map((device) => device.label),
  });
  // The run may have ended, and its keys with it, while the question stood.
  if (!answer || core.restores.get(userId) !== run) return null;
  const restored = signRestore(core, record, ready, typeof answer === 'object' ? answer.removeOthers : true);
  run.walk.frame = restored.frame;
  await core.save({
    ...retirePending(record, now),
    ...pendingWith(restored, ready),
    pendingHks: withPendingHk(record.pendingHks, restored.pendingHk),
    restoreSeed: { pin, at: now },
  });
  return signedFor(restored.frame);
}

export async function restoreRefused(core: VaultCore, userId: string, reason: string): Promise<void> {
  const record = await core.load(userId);
  if (record?.pendingKind === 'restore' && !record.aikSk) {
    await core.save({
      ...retirePending(record, core.now()),
      restoreSeed: undefined,
      hk: undefined,
    });
  }
  const run = core.restores.get(userId);
  if (!run) return;
  if (reason !== 'stale') return restoreEnd(core, userId);
  run.keptKeychain = run.walk.keychain;
  run.walk = {};
}
