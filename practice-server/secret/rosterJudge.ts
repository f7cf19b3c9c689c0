// Checks whether a roster that a device publishes may follow those that the account has. The server can't read the
// chats, but it protects honest devices from rosters that contradict one another.
import { isKeySealShape } from '../../src/e2e/devices/hiddenKeys';
import type { OpenedRoster, RosterDevice, SignedRoster } from '../../src/e2e/roster/rosterTypes';
import { checkChainStart, checkSuccessor } from '../../src/e2e/roster/rosterV1';
import {
  checkChainStartV2,
  checkLinkedStart,
  checkRestoredStart,
  checkSuccessorV2,
  checkUpgradeSuccessor,
  openAnyRoster,
} from '../../src/e2e/roster/rosterV2';
import { verifyClaim, verifyResetLink } from '../../src/e2e/roster/statements';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { objects, text } from '../fields';
import type { Client } from '../hub';
import {
  type AccountSecrets,
  type ChainEntry,
  currentOf,
  everListedHks,
  headOf,
  type Identity,
  lineOf,
  removedFrom,
} from './secretRecords';

const signedIn = (frame: Frame): SignedRoster => ({
  roster: text(frame, 'roster'),
  sig: text(frame, 'sig'),
});

const sound = (check: () => void): boolean => {
  try {
    check();
    return true;
  } catch {
    return false;
  }
};

/** The roster in a frame, if the account's identity key really signed it. */
export function entryOf(frame: Frame, userId: string): ChainEntry | null {
  const signed = signedIn(frame);
  try {
    return { signed, opened: openAnyRoster(signed, userId) };
  } catch {
    return null;
  }
}

/** The device of a roster that this connection proves to be by the signature. */
export function claimedIn({ roster }: OpenedRoster, sig: string, from: Client): RosterDevice | undefined {
  const { account, session } = from;
  const { nonce } = lineOf(from);
  return roster.devices.find(({ sdId, edPub }) =>
    verifyClaim(edPub, sig, account.id, session.id, sdId, nonce),
  );
}

export function followsHead(secrets: AccountSecrets, identity: Identity, next: OpenedRoster): boolean {
  const head = headOf(identity);
  return sound(() => {
    const removed = removedFrom(identity);
    if (head.version === 2) {
      if (next.version !== 2) throw new Error('A chain never goes back to version 1');
      checkSuccessorV2(head, next.roster, removed, everListedHks(secrets));
    } else if (next.version === 2) checkUpgradeSuccessor({ ...head.roster, hash: head.hash }, next.roster);
    else checkSuccessor({ ...head.roster, hash: head.hash }, next.roster, removed);
  });
}

export const startsChain = (next: OpenedRoster): boolean =>
  sound(() => (next.version === 2 ? checkChainStartV2(next.roster) : checkChainStart(next.roster)));

/** The identity that a reset or a restore begins; null when nothing allows it. */
export function successorIdentity(secrets: AccountSecrets, entry: ChainEntry, link: string): Identity | null {
  const { opened } = entry;
  const { aikPub } = opened.roster;
  const current = currentOf(secrets);
  if (!current || secrets.identities.some((identity) => identity.aikPub === aikPub)) return null;
  if (link && !verifyResetLink(link, opened.roster.userId, current.aikPub, aikPub, opened.hash)) return null;
  const inbound = link ? { inbound: { fromAikPub: current.aikPub, toAikPub: aikPub, link } } : {};
  const identity: Identity = { aikPub, chain: [entry], ...inbound };
  if (opened.version === 1 || !opened.roster.linkedStart) return startsChain(opened) ? identity : null;
  const head = headOf(current);
  const check = opened.roster.restoredStart ? checkRestoredStart : checkLinkedStart;
  const follows =
    link !== '' && head.version === 2 && sound(() => check(opened.roster, head, everListedHks(secrets)));
  return follows ? identity : null;
}

/** Whether everybody but the sender gets the new hidden key with this roster. */
export function sealsFit(next: OpenedRoster, keys: Frame, ownSdId: string): boolean {
  const seals = objects(keys, 'seals');
  const waiting = next.roster.devices.filter(({ sdId }) => sdId !== ownSdId);
  return (
    seals.length === waiting.length &&
    waiting.every(({ sdId }) => seals.some((one) => one.sdId === sdId && isKeySealShape(one.seal)))
  );
}
