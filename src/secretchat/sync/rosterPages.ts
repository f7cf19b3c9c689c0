// Requests the rosters of an account from the server, page by page. A response does not name its request, so each
// account has one request at a time, and a response that can't be the right one is not held against the account.
import { SECRET_ROSTER_B64_MAX, SECRET_ROSTER_V2_B64_MAX } from '../../e2e/limits';
import { openPageAhead } from '../../e2e/roster/rosterPage';
import type { RosterAsk, RosterPage, SignedRoster } from '../../e2e/roster/rosterTypes';
import { decodeRoster, rosterTextBytes } from '../../e2e/roster/rosterV1';
import { decodeRosterV2, rosterVersionOf } from '../../e2e/roster/rosterV2';
import { createMutexes } from '../../platform/locks';
import type { Login, SyncCore } from './syncCore';

/** Most pages in one walk: a server could claim forever that there are more. The next walk goes on from there. */
export const PAGES_MAX = 64;
/** Most pages in a walk that begins at the first roster each time, and so has to reach the end at once. */
export const WHOLE_PAGES_MAX = 1000;
const ANSWERS_MAX = 8;

export type RosterAnswer = { readonly page: RosterPage } | { readonly refused: string } | null;

function epochOf({ roster }: SignedRoster): number {
  try {
    const isV2 = rosterVersionOf(roster) === 2;
    const bytes = rosterTextBytes(roster, isV2 ? SECRET_ROSTER_V2_B64_MAX : SECRET_ROSTER_B64_MAX);
    return (isV2 ? decodeRosterV2(bytes) : decodeRoster(bytes)).epoch;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/**
 * Whether the page brings nothing new, as it is a copy of an earlier response. A server that doesn't know the requested
 * identity, as after it was set back to a backup, shows another one from its start.
 */
const isRepeated = (
  { entries, more, current, chainAikPub = current?.aikPub }: RosterPage,
  { aikPub, sinceEpoch = 0 }: RosterAsk,
): boolean => aikPub === chainAikPub && more && entries.length > 0 && epochOf(entries.at(-1)!) <= sinceEpoch;

/** Whether the page knows less than this device does, like a response that was delayed. */
const isOlder = ({ current, chainAikPub }: RosterPage, { aikPub, sinceEpoch = 0 }: RosterAsk): boolean =>
  aikPub !== undefined &&
  chainAikPub === undefined &&
  (current?.aikPub !== aikPub || current.epoch < sinceEpoch);

export class RosterPages {
  /** Runs the walks over one account's rosters one after another. */
  inTurn = createMutexes();
  /** Accounts whose earlier identities were requested on this connection. */
  private readonly pastAsked = new Set<string>();

  constructor(private readonly core: SyncCore) {}

  /** Forgets the walks of an old connection, so that new ones don't wait for them. */
  startAnew(): void {
    this.inTurn = createMutexes();
    this.pastAsked.clear();
  }

  async ask(login: Login, userId: string, from: RosterAsk): Promise<RosterAnswer> {
    const { core } = this;
    const { aikPub, sinceEpoch } = from;
    const frame = {
      type: 'secret-roster-req' as const,
      userId,
      ...(aikPub && { aikPub, ...(sinceEpoch && { sinceEpoch }) }),
    };
    let answer = core.replies.next(['secret-roster', 'secret-roster-refused'], (f) => f.userId === userId);
    core.send(frame);
    let doubted = false;
    for (let answers = 0; answers < ANSWERS_MAX; answers++) {
      const reply = await core.still(login, answer);
      if (!reply) return null;
      if (reply.type === 'secret-roster-refused') return { refused: reply.reason };
      const repeated = isRepeated(reply, from);
      if (!repeated && (doubted || !isOlder(reply, from))) {
        await core.still(login, openPageAhead(reply, core.clock));
        return { page: reply };
      }
      answer = core.replies.next(['secret-roster', 'secret-roster-refused'], (f) => f.userId === userId);
      // Asked once more, an honest server sends the present state.
      if (!repeated) core.send(frame);
      doubted ||= !repeated;
    }
    return null;
  }

  /**
   * Learns which identities the account had before those that this phone knows. What the server can't tell is requested
   * only once for each connection. Returns whether anything was requested, so that the pin may have grown.
   */
  async learnPast(login: Login, userId: string): Promise<boolean> {
    const { core } = this;
    const { vault } = core;
    if (this.pastAsked.has(userId)) return false;
    let ask = await core.still(login, vault.contactPast(login.userId, userId));
    if (!ask) return false;
    this.pastAsked.add(userId);
    for (let count = 0; ask && count < WHOLE_PAGES_MAX; count++) {
      const answer = await this.ask(login, userId, ask);
      if (!answer || 'refused' in answer) break;
      ask = await core.still(login, vault.contactPast(login.userId, userId, answer.page));
    }
    // What was learned is kept with the pin. A later pin of the same account may need a walk of its own.
    if (!(await core.still(login, vault.contactPast(login.userId, userId)))) this.pastAsked.delete(userId);
    return true;
  }
}
