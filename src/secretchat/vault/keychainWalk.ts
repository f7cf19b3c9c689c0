// Collects the account's older hidden keys from the bundles that its devices leave on the server. Each step takes the
// response to one request; other work of the vault runs in between.
import { wipe } from '../../e2e/bytes';
import type { HkBundle } from '../../e2e/devices/hiddenKeys';
import {
  emptyKeychain,
  heldHk,
  heldHkIds,
  holds,
  type Keychain,
  type KeychainSteps,
  pausingLoopSteps,
  publisherBundleOk,
  toNextRequest,
} from '../../e2e/devices/keychain';
import { inStretches } from '../../e2e/inStretches';
import { pinHkListing } from '../../e2e/roster/pin';
import { hkIdOf } from '../../e2e/roster/rosterV2';
import { isObject } from '../../vocabulary/jsonObject';
import { addAlert } from './alerts';
import type { VaultCore } from './core';
import { certified, disowned, type IdentityHolder, joined, sdIdOf } from './record';
import type { KeychainAnswer, KeychainOutcome, KeychainStep } from './types';

const JUDGED_MAX = 256;

export interface KeychainWalk {
  readonly steps: KeychainSteps;
  /** A new hidden key whose publisher has to show that it handed on the one before. */
  judge?: { readonly hkId: string; readonly prevHkId: string };
}

/** Merges the result of a walk into the stored keychain, which may have got new keys meanwhile. */
export function mergeKeychain(stored: Keychain, walked: Keychain): Keychain {
  const current = stored.current ?? walked.current;
  const cache = { ...walked.cache, ...stored.cache };
  if (current) delete cache[current.hkId];
  if (walked.current && current && walked.current.hkId !== current.hkId) {
    cache[walked.current.hkId] = walked.current.sk;
  }
  return {
    current,
    cache,
    opened: { ...stored.opened, ...walked.opened },
    tried: { ...stored.tried, ...walked.tried },
    judgedPublisher: [...new Set([...stored.judgedPublisher, ...walked.judgedPublisher])],
    acked: [...new Set([...stored.acked, ...walked.acked])],
  };
}

const headOf = ({ ownPin, hk }: IdentityHolder) => {
  const hkPub = ownPin.v2?.hk?.hkPub;
  const hkId = hkPub && hkIdOf(hkPub);
  return hkId && hk && holds(hk, hkId) ? { hkId, hkPub } : null;
};

export async function keychainStep(
  core: VaultCore,
  userId: string,
  step: KeychainStep,
): Promise<KeychainAnswer<KeychainOutcome>> {
  const record = await core.load(userId);
  if (!certified(record) || disowned(record)) {
    core.keychains.delete(userId);
    return { done: null };
  }
  if ('begin' in step) return begin(core, record);
  const walk = core.keychains.get(userId);
  if (!walk) return { done: null };
  const { judge } = walk;
  if (!judge) return advance(core, record, walk, step.answer);
  delete walk.judge;
  if (Array.isArray(step.answer)) await judgePublisher(core, record, judge, step.answer);
  return advance(core, record, walk);
}

function begin(
  core: VaultCore,
  record: IdentityHolder,
): Promise<KeychainAnswer<KeychainOutcome>> | KeychainAnswer<KeychainOutcome> {
  const { userId, hk, ownPin } = record;
  const head = headOf(record);
  const walk: KeychainWalk = {
    steps: pausingLoopSteps(hk ?? emptyKeychain(), {
      userId,
      mySdId: sdIdOf(record),
      head,
      listing: pinHkListing(ownPin),
      canPut: true,
    }),
  };
  core.keychains.set(userId, walk);
  const judge = core.pendingJudge.get(userId);
  core.pendingJudge.delete(userId);
  if (!judge || judge.hkId !== head?.hkId) return advance(core, record, walk);
  walk.judge = judge;
  return { ask: { kind: 'bundles', hkId: judge.hkId } };
}

const isPublished = (item: unknown): item is HkBundle =>
  isObject(item) &&
  item.fromPublish === true &&
  typeof item.bundle === 'string' &&
  typeof item.madeBySdId === 'string';

async function judgePublisher(
  core: VaultCore,
  record: IdentityHolder,
  { hkId, prevHkId }: NonNullable<KeychainWalk['judge']>,
  bundles: readonly unknown[],
): Promise<void> {
  const { userId, b2Alerts } = record;
  const keychain = record.hk ?? emptyKeychain();
  const published = bundles.find(isPublished) ?? null;
  const hkSk = heldHk(keychain, hkId);
  const handedOn =
    !hkSk || published?.madeBySdId === sdIdOf(record) || publisherBundleOk(published, userId, hkSk, prevHkId);
  wipe(hkSk);
  await core.save({
    ...record,
    hk: { ...keychain, judgedPublisher: joined(keychain.judgedPublisher, [hkId], JUDGED_MAX) },
    ...(!handedOn && { b2Alerts: addAlert(b2Alerts, 'publisher-bundle', hkId, core.now()) }),
  });
}

async function advance(
  core: VaultCore,
  before: IdentityHolder,
  { steps }: KeychainWalk,
  answer?: unknown,
): Promise<KeychainAnswer<KeychainOutcome>> {
  const { userId } = before;
  const next = await inStretches(toNextRequest(steps, answer), core.clock);
  if ('ask' in next) return next;
  core.keychains.delete(userId);
  const { keychain, ...result } = next.result;
  const record = (await core.load(userId)) ?? before;
  if (!result.incomplete) core.lastOpenedRetained.set(userId, result.openedRetained);
  const stored = record.hk ?? emptyKeychain();
  const hk = mergeKeychain(stored, keychain);
  const b2Alerts = result.evictedUnacked.reduce(
    (alerts, { hkId, makerSdId }) => addAlert(alerts, 'evicted', `${hkId}:${makerSdId}`, core.now()),
    record.b2Alerts,
  );
  await core.save({ ...record, hk, b2Alerts });
  const head = record.ownPin?.v2?.hk;
  return {
    done: {
      ...result,
      grew: heldHkIds(hk).length > heldHkIds(stored).length,
      holdsHead: !head || holds(hk, hkIdOf(head.hkPub)),
    },
  };
}
