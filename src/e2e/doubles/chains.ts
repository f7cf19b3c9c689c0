// Chains of rosters as a server would hand them out, and identities that follow one another.
import { b64u } from '../bytes';
import { aikPubOf } from '../keys';
import type { ChainLink, RosterAsk, RosterPage, SecretRosterV2, SignedRoster } from '../roster/rosterTypes';
import { signRosterV2 } from '../roster/rosterV2';
import { signResetLink } from '../roster/statements';
import { aik, headOfV2, otherAik, seedOf, startV2, successorOf, xPubOf } from './accounts';

const seeds = [aik, otherAik, seedOf(203), seedOf(204)];
/** The identities that the account has one after another. */
export const identities = seeds.map((seed) => b64u(aikPubOf(seed)));

export const seedFor = (aikPub: string): Uint8Array => seeds[identities.indexOf(aikPub)]!;

export const signed = (roster: SecretRosterV2): SignedRoster => signRosterV2(roster, seedFor(roster.aikPub));

/** A chain from its start, with one more roster for each list of changes. */
export function chainOf(
  start: SecretRosterV2,
  ...changes: readonly Partial<SecretRosterV2>[]
): SecretRosterV2[] {
  const chain = [start];
  for (const change of changes) chain.push(successorOf(chain.at(-1)!, change));
  return chain;
}

export const currentOf = (roster: SecretRosterV2) => ({
  aikPub: roster.aikPub,
  epoch: roster.epoch,
  hash: headOfV2(roster).hash,
});

/** A page of these rosters, the last of which is the account's current one. */
export const pageOf = (
  rosters: readonly SecretRosterV2[],
  changes: Partial<RosterPage> = {},
): RosterPage => ({
  userId: startV2.userId,
  entries: rosters.map(signed),
  current: currentOf(rosters.at(-1)!),
  more: false,
  ...changes,
});

/** The first roster of the identity that follows the head's, with the same devices unless told otherwise. */
export const linkedAfter = (head: SecretRosterV2, changes: Partial<SecretRosterV2> = {}): SecretRosterV2 => {
  const next = identities.indexOf(head.aikPub) + 1;
  return {
    ...head,
    aikPub: identities[next]!,
    epoch: 1,
    prevHash: headOfV2(head).hash,
    linkedStart: true,
    restoredStart: false,
    devices: head.devices.map((device) => ({ ...device, addedEpoch: 1 })),
    hk: { hkPub: xPubOf(110 + next), hkEpoch: 1 },
    recovery: head.recovery && { ...head.recovery, recAddedEpoch: 1 },
    ...changes,
  };
};

/** The old identity's signed link to the first roster of the next one. */
export const linkTo = (start: SecretRosterV2): ChainLink => {
  const fromAikPub = identities[identities.indexOf(start.aikPub) - 1]!;
  const link = signResetLink(seedFor(fromAikPub), start.userId, start.aikPub, headOfV2(start).hash);
  return { fromAikPub, toAikPub: start.aikPub, link };
};

/** A server with the chains of one account's identities, oldest first. */
export const serverOf =
  (chains: readonly (readonly SecretRosterV2[])[], pageSize = 16) =>
  ({ aikPub, sinceEpoch = 0 }: RosterAsk): RosterPage => {
    const index = aikPub ? chains.findIndex(([start]) => start!.aikPub === aikPub) : chains.length - 1;
    const rest = chains[index]!.slice(sinceEpoch);
    return {
      userId: startV2.userId,
      entries: rest.slice(0, pageSize).map(signed),
      links: chains.slice(index + 1).map(([start]) => linkTo(start!)),
      current: currentOf(chains.at(-1)!.at(-1)!),
      more: rest.length > pageSize,
      ...(index < chains.length - 1 && { chainAikPub: aikPub }),
    };
  };
