// Asks the server for the lists of devices of one account, page by page. An answer does not say which question it
// belongs to, so there is one question at a time for each account, and an answer that can't be the right one is
// not held against the account.
import { SECRET_ROSTER_B64_MAX, SECRET_ROSTER_V2_B64_MAX } from '../../e2e/limits';
import { openPageAhead } from '../../e2e/roster/rosterPage';
import type { RosterAsk, RosterPage, SignedRoster } from '../../e2e/roster/rosterTypes';
import { decodeRoster, rosterTextBytes } from '../../e2e/roster/rosterV1';
import { decodeRosterV2, rosterVersionOf } from '../../e2e/roster/rosterV2';
import type { Login, SyncCore } from './syncCore';

/** A server could keep saying that there is more. */
export const PAGES_MAX = 64;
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

/** It would move nothing on: a copy of an answer that was taken already. */
const isRepeated = ({ entries, more }: RosterPage, { aikPub, sinceEpoch = 0 }: RosterAsk): boolean =>
  aikPub !== undefined && more && entries.length > 0 && epochOf(entries.at(-1)!) <= sinceEpoch;

/** It knows less than this device, as an answer does that was long on its way. */
const isOlder = ({ current, chainAikPub }: RosterPage, { aikPub, sinceEpoch = 0 }: RosterAsk): boolean =>
  aikPub !== undefined &&
  chainAikPub === undefined &&
  (current?.aikPub !== aikPub || current.epoch < sinceEpoch);

export class RosterPages {
  private turns = new Map<string, Promise<unknown>>();

  constructor(private readonly core: SyncCore) {}

  /** The walks over the lists of one account, one after another. */
  inTurn<T>(userId: string, walk: () => Promise<T>): Promise<T> {
    const done = (this.turns.get(userId) ?? Promise.resolve()).then(walk, walk);
    const settled = done.catch(() => {});
    this.turns.set(userId, settled);
    void settled.then(() => this.turns.get(userId) === settled && this.turns.delete(userId));
    return done;
  }

  /** Walks of an older connection hold nobody up. */
  startAnew(): void {
    this.turns = new Map();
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
      // Asked once more, an honest server says what is so now.
      if (!repeated) core.send(frame);
      doubted ||= !repeated;
    }
    return null;
  }
}
