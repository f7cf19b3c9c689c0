// The chains of device rosters that accounts have published, and the rules by which a server takes the next one.
import { orNull } from '../../src/e2e/errors';
import type {
  ChainLink,
  OpenedRoster,
  RosterDevice,
  RosterPage,
  SecretRosterV2,
  SignedRoster,
} from '../../src/e2e/roster/rosterTypes';
import { checkChainStart, checkSuccessor, ROSTER_VERSION } from '../../src/e2e/roster/rosterV1';
import {
  checkChainStartV2,
  checkLinkedStart,
  checkRestoredStart,
  checkSuccessorV2,
  checkUpgradeSuccessor,
  openAnyRoster,
} from '../../src/e2e/roster/rosterV2';
import { verifyResetLink } from '../../src/e2e/roster/statements';

const PAGE = 16;

/** Null when it was taken. */
export type Refusal = 'exists' | 'stale' | 'invalid' | 'none' | null;

interface Entry {
  readonly signed: SignedRoster;
  readonly opened: OpenedRoster;
}

/** One identity of an account, from its first roster on. */
export interface Chain {
  readonly aikPub: string;
  readonly entries: readonly Entry[];
  /** The word of the identity before it. */
  readonly inbound?: ChainLink;
}

export const headOf = (chain: Chain): OpenedRoster => chain.entries.at(-1)!.opened;

const v2Of = (opened: OpenedRoster): SecretRosterV2 | null =>
  opened.version === ROSTER_VERSION ? null : opened.roster;

const holds = (check: () => void): boolean =>
  orNull(() => {
    check();
    return true;
  }) ?? false;

export class RosterBook {
  readonly #chains = new Map<string, Chain[]>();

  chainsOf(userId: string): readonly Chain[] {
    return this.#chains.get(userId) ?? [];
  }

  current(userId: string): Chain | undefined {
    return this.chainsOf(userId).at(-1);
  }

  head(userId: string): OpenedRoster | undefined {
    const chain = this.current(userId);
    return chain && headOf(chain);
  }

  device(userId: string, sdId: string): RosterDevice | undefined {
    return this.head(userId)?.roster.devices.find((device) => device.sdId === sdId);
  }

  /** The very first identity of an account. */
  begin(userId: string, signed: SignedRoster): Refusal {
    const opened = orNull(() => openAnyRoster(signed, userId));
    if (!opened || !this.#startsAlone(opened)) return 'invalid';
    const head = this.head(userId);
    if (head) return head.hash === opened.hash ? null : 'exists';
    this.#chains.set(userId, [{ aikPub: opened.roster.aikPub, entries: [{ signed, opened }] }]);
    return null;
  }

  /** The next roster of the current identity. */
  extend(userId: string, signed: SignedRoster): Refusal {
    const chain = this.current(userId);
    const opened = orNull(() => openAnyRoster(signed, userId));
    if (!chain) return 'none';
    if (!opened) return 'invalid';
    const head = headOf(chain);
    if (opened.hash === head.hash) return null;
    if (opened.roster.aikPub !== chain.aikPub || opened.roster.prevHash !== head.hash) return 'stale';
    if (!holds(() => this.#checkNext(userId, chain, opened))) return 'invalid';
    this.#replace(userId, { ...chain, entries: [...chain.entries, { signed, opened }] });
    return null;
  }

  /** Whether a first roster may take over from the current identity; `link` is that one's word for it. */
  judgeReset(userId: string, signed: SignedRoster, link?: string): Refusal {
    const head = this.head(userId);
    const opened = orNull(() => openAnyRoster(signed, userId));
    if (!head) return 'none';
    if (opened?.roster.epoch !== 1 || this.#wasUsed(userId, opened.roster.aikPub)) return 'invalid';
    const { roster, hash } = opened;
    const isLinked =
      link !== undefined && verifyResetLink(link, userId, head.roster.aikPub, roster.aikPub, hash);
    if (link !== undefined && !isLinked) return 'invalid';
    const next = v2Of(opened);
    if (!next?.linkedStart) return this.#startsAlone(opened) ? null : 'invalid';
    if (next.prevHash !== head.hash) return 'stale';
    const before = v2Of(head);
    if (!isLinked || !before) return 'invalid';
    const check = next.restoredStart ? checkRestoredStart : checkLinkedStart;
    const follows = holds(() => check(next, { roster: before, hash: head.hash }, this.#everListed(userId)));
    return follows ? null : 'invalid';
  }

  /** Puts a new identity in the place of the current one. Judge it first. */
  reset(userId: string, signed: SignedRoster, link?: string): void {
    const opened = openAnyRoster(signed, userId);
    const { aikPub } = opened.roster;
    const from = this.current(userId)!.aikPub;
    const inbound = link === undefined ? undefined : { fromAikPub: from, toAikPub: aikPub, link };
    const chain = { aikPub, entries: [{ signed, opened }], ...(inbound && { inbound }) };
    this.#chains.set(userId, [...this.chainsOf(userId), chain]);
  }

  page(userId: string, aikPub?: string, sinceEpoch = 0): RosterPage {
    const chains = this.chainsOf(userId);
    const last = chains.at(-1);
    if (!last) return { userId, entries: [], more: false };
    const asked = chains.findIndex((chain) => chain.aikPub === aikPub);
    const index = asked < 0 ? chains.length - 1 : asked;
    const chain = chains[index]!;
    const rest = chain.entries.filter(({ opened }) => opened.roster.epoch > (asked < 0 ? 0 : sinceEpoch));
    const links = chains.slice(index + 1).map((later) => later.inbound);
    const { inbound } = last;
    const { roster, hash } = headOf(last);
    return {
      userId,
      entries: rest.slice(0, PAGE).map(({ signed }) => signed),
      more: rest.length > PAGE,
      current: { aikPub: last.aikPub, epoch: roster.epoch, hash },
      ...(links.length > 0 && links.every((link) => link !== undefined) && { links }),
      ...(chain !== last && { chainAikPub: chain.aikPub }),
      ...(inbound && chain === last && { link: { fromAikPub: inbound.fromAikPub, sig: inbound.link } }),
      ...(chain.inbound && { inbound: chain.inbound }),
    };
  }

  #startsAlone(opened: OpenedRoster): boolean {
    return holds(() =>
      opened.version === ROSTER_VERSION ? checkChainStart(opened.roster) : checkChainStartV2(opened.roster),
    );
  }

  #wasUsed(userId: string, aikPub: string): boolean {
    return this.chainsOf(userId).some((chain) => chain.aikPub === aikPub);
  }

  #everListed(userId: string): ReadonlySet<string> {
    const all = this.chainsOf(userId).flatMap((chain) => chain.entries);
    return new Set(all.flatMap(({ opened }) => v2Of(opened)?.hk?.hkPub ?? []));
  }

  #checkNext(userId: string, chain: Chain, next: OpenedRoster): void {
    const head = headOf(chain);
    const listed = new Set(head.roster.devices.map((device) => device.sdId));
    const removed = new Set(
      chain.entries
        .flatMap(({ opened }) => opened.roster.devices.map((device) => device.sdId))
        .filter((sdId) => !listed.has(sdId)),
    );
    const v1Head = { ...head.roster, hash: head.hash };
    const before = v2Of(head);
    if (next.version === ROSTER_VERSION) {
      if (before) throw new Error('A roster of version 1 after one of version 2.');
      checkSuccessor(v1Head, next.roster, removed);
    } else if (!before) checkUpgradeSuccessor(v1Head, next.roster);
    else
      checkSuccessorV2({ roster: before, hash: head.hash }, next.roster, removed, this.#everListed(userId));
  }

  #replace(userId: string, chain: Chain): void {
    this.#chains.set(userId, [...this.chainsOf(userId).slice(0, -1), chain]);
  }
}
