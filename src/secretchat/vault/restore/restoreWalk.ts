// Proves that what the recovery blob holds is still the account's: the chain must lead through the blob's roster to one
// that lists this very recovery key.

import { wipe } from '../../../e2e/bytes';
import { hkFromSecret } from '../../../e2e/devices/hiddenKeys';
import { addCached, emptyKeychain, heldHks, type Keychain, setCurrent } from '../../../e2e/devices/keychain';
import { orNull } from '../../../e2e/errors';
import { pinHkListing, withEarlier } from '../../../e2e/roster/pin';
import { applyRosterPage, openPageAhead } from '../../../e2e/roster/rosterPage';
import type { CarriedPin, HeldRoster, RosterPage, RosterPin } from '../../../e2e/roster/rosterTypes';
import { openAnyRoster } from '../../../e2e/roster/rosterV2';
import { backOver, inboundOf, startOf, stepBack } from '../backWalk';
import type { VaultCore } from '../core';
import type { RestorePageResult, RestoreVerdict } from '../types';
import { liveRestore, type OpenedBlob, type RestoreRun } from './restoreRun';

type BlobRun = RestoreRun & { readonly blob: OpenedBlob };

const hasBlob = (run: RestoreRun | null): run is BlobRun => !!run?.blob;

export async function restorePage(
  core: VaultCore,
  userId: string,
  page: RosterPage,
): Promise<RestorePageResult> {
  await openPageAhead(page, core.clock);
  const run = liveRestore(core, userId);
  if (!hasBlob(run) || run.walk.verdict || page.userId !== userId) return { verdict: null };
  const step = run.walk.back ? goBack(run, page, userId) : goOn(run, page, userId, core.now());
  if ('verdict' in step && step.verdict) run.walk.verdict = step.verdict;
  return step;
}

/** Makes the walk pass through the roster that the blob belongs to. */
const carriedBy = ({ userId, aikPub, epoch, rosterHash }: OpenedBlob): CarriedPin => ({
  userId,
  aikPub,
  epoch,
  rosterHash,
  verified: false,
  tampered: false,
  heldAiks: [],
});

/** Notes how the blob's identity began; false when it is not the one that the blob names. */
function readStart({ blob, walk }: BlobRun, page: RosterPage, userId: string): boolean {
  const first = orNull(() => openAnyRoster(page.entries[0]!, userId));
  if (first?.roster.aikPub !== blob.aikPub || first.roster.epoch !== 1) return false;
  const lastLink = blob.links.at(-1);
  if (lastLink && lastLink.toRosterHash !== first.hash) return false;
  walk.start = startOf(first);
  walk.inbound = inboundOf(page, blob.aikPub, walk.start);
  return true;
}

function goOn(run: BlobRun, page: RosterPage, userId: string, now: number): RestorePageResult {
  const { blob, walk, keys } = run;
  const isCurrent = page.current?.aikPub === blob.aikPub && page.chainAikPub === undefined;
  if (!isCurrent) return { verdict: { kind: 'out-of-date' } };
  const rollback: RestorePageResult = { verdict: { kind: 'rollback' } };
  if (!walk.pin && !readStart(run, page, userId)) return rollback;
  const carried = walk.pin ? undefined : carriedBy(blob);
  const { pin, needMore, ask } = applyRosterPage(walk.pin ?? null, page, now, userId, carried, {
    quiet: false,
  });
  if (!pin || pin.tampered || pin.aikPub !== blob.aikPub) return rollback;
  walk.pin = pin;
  if (needMore) return { ask: ask ?? { aikPub: blob.aikPub, sinceEpoch: pin.epoch } };
  if (pin.floor || pin.partial) return rollback;
  const recovery = pin.v2?.recovery;
  if (recovery?.recPub !== keys.recPub || recovery.recAuthPub !== keys.recAuthPub) {
    return { verdict: { kind: 'replaced' } };
  }
  const { start, inbound } = walk;
  if (!start || !inbound) return { verdict: ready(run, pin, [], !start?.linked) };
  walk.back = backOver(inbound, start);
  return { ask: walk.back.ask };
}

function goBack(run: BlobRun, page: RosterPage, userId: string): RestorePageResult {
  const { walk } = run;
  const step = stepBack(walk.back!, page, userId);
  if (!('ask' in step)) return { verdict: ready(run, walk.pin!, step.held, step.complete) };
  walk.back = step;
  return { ask: step.ask };
}

function startKeychain({ blob, keptKeychain }: BlobRun, isStale: boolean): Keychain {
  const { hkSk } = blob;
  const { hkId } = hkFromSecret(hkSk);
  let keychain = isStale ? addCached(emptyKeychain(), { hkId, sk: hkSk }) : setCurrent(emptyKeychain(), hkSk);
  for (const [id, sk] of keptKeychain ? heldHks(keptKeychain) : []) {
    keychain = addCached(keychain, { hkId: id, sk });
    wipe(sk);
  }
  return keychain;
}

/** `held` are the last rosters of the earlier identities, newest first. */
function ready(run: BlobRun, pin: RosterPin, held: readonly HeldRoster[], complete: boolean): RestoreVerdict {
  const { blob, walk } = run;
  const older = held.toReversed();
  walk.listing = { order: pinHkListing({ ...pin, heldRosters: older }).order, complete };
  walk.pin = withEarlier(pin, older);
  // Compared with the newest key ever listed: once the last device has left, the roster lists none.
  const stale = pin.hkIds?.at(-1) !== hkFromSecret(blob.hkSk).hkId;
  walk.keychain = startKeychain(run, stale);
  return {
    kind: 'ok',
    stale,
    empty: pin.devices.length === 0,
    others: pin.devices.map(({ sdId, label, platform }) => ({ sdId, label, platform })),
    ...(blob.updatedAt !== undefined && { blobUpdatedAt: blob.updatedAt }),
  };
}
