import type { Cancel, Clock } from '../../platform/clock';
import { randomBytes } from '../../platform/crypto/random';
import type { Signal } from '../../state/signal';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { OutboxEntry } from '../../vocabulary/chat/outbox';
import {
  asSentRow,
  markOutboxDropped,
  mergeRestoredPending,
  type PendingRows,
  type PendingSend,
  retireDeletedPending,
  retireSettledPending,
  type SendFrameType,
  saysTheSame,
  sendIsOverdue,
  settleStored,
  withPendingRows,
} from '../../vocabulary/chat/pendingRows';
import type { SendFailureReason } from '../../vocabulary/chat/sendFailures';
import { DM_ACK_SWEEP_MS, SEND_SEARCH_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import type { KeptSends } from '../contracts';
import { MOST_TRIES, OUTBOX_FUTURE_SKEW_MS } from '../line/outboxRules';

interface PendingSendsOptions {
  readonly type: SendFrameType;
  readonly clock: Clock;
  readonly isLive: () => boolean;
  readonly signal: Signal;
  readonly sends: KeptSends;
  /** When the newest message of a conversation was stored, by the server's clock; undefined while that isn't known. */
  readonly newestTs: (conversation: string) => number | undefined;
  /** Asks for the newest page of the row's conversation. */
  readonly readHistory: (row: PendingSend) => void;
  readonly onFailed: (conversation: string, reason: SendFailureReason) => void;
}

/** The search for a text that may have been stored without an answer: the history tells. */
interface Search {
  /** How far back the history has to be read. */
  readonly since: number;
  /** What happens to the text if the history doesn't hold it. */
  readonly ifMissing: 'send again' | 'fail';
  /** When a page was last asked for or came, on the monotonic clock. */
  askedAt: number;
}

type Extra = Readonly<Record<string, unknown>>;

const NONCE_LETTER: Record<SendFrameType, string> = { 'dm-send': '', 'group-send': 'g', 'channel-send': 'c' };

/** The server has neither confirmed nor refused the text. */
const isUnsettled = ({ sentId, failed }: PendingSend) =>
  sentId === undefined && (failed === undefined || failed === 'timeout' || failed === 'outbox-dropped');

/** Makes nonces unique: two devices of one account may write in the same millisecond. */
const randomMark = () => randomBytes(6).reduce((text, byte) => text + byte.toString(36).padStart(2, '0'), '');

/** The texts on their way. Each shows at once as a row, which goes, fails or stays by the server's answer. */
export class PendingSends {
  private pending: PendingRows = new Map();
  /** Since when the connection has held without a break; time offline never counts against a send. */
  private liveSince: number | undefined;
  /** Whether the server echoes nonces; direct messages always carry one. */
  private nonces: boolean | undefined;
  /** Searches in progress, by nonce. */
  private readonly searches = new Map<string, Search>();
  /** How often each text was lost, by nonce. */
  private readonly losses = new Map<string, number>();
  /** The nonces of stored messages, by message id: servers need not repeat them in the history. */
  private readonly echoed = new Map<string, string>();
  /** Set while there are rows: a timer that always ran would wake the phone for nothing. */
  private cancelSweep: Cancel | undefined;

  constructor(private readonly options: PendingSendsOptions) {}

  get rows(): PendingRows {
    return this.pending;
  }

  enqueue(
    conversation: string,
    body: string,
    extra: Extra | undefined,
    send: (nonce?: string) => void,
    communityId?: string,
    nonce = this.newNonce(conversation),
  ): void {
    if (this.nonces === false) {
      send();
      return;
    }
    const row: PendingSend = {
      nonce,
      conversation,
      ...(communityId === undefined ? {} : { communityId }),
      body,
      queuedAt: this.options.clock.now(),
      ...(extra ? { extra } : {}),
    };
    this.setRows(conversation, [...this.rowsOf(conversation), row]);
    send(nonce);
  }

  onAuthOk(echoesNonces: boolean): void {
    this.liveSince = this.options.clock.now();
    this.searches.clear();
    if (this.options.type === 'dm-send') return;
    this.nonces = echoesNonces;
    if (!echoesNonces) this.set(this.pending.size ? new Map() : this.pending);
  }

  /** `keep`: the thread shows older history, so the row stays until the message itself can be seen. */
  onEcho(conversation: string, message: ChatMessage, keep: boolean): void {
    if (!message.clientNonce) return;
    this.echoed.set(message.id, message.clientNonce);
    const rows = this.rowsOf(conversation);
    if (!rows.some((r) => r.nonce === message.clientNonce)) return;
    const isIt = (row: PendingSend) => row.nonce === message.clientNonce;
    this.setRows(
      conversation,
      keep ? rows.map((r) => (isIt(r) ? asSentRow(r, message) : r)) : rows.filter((r) => !isIt(r)),
    );
  }

  onRejected(nonce: string, reason: string): void {
    const row = [...this.pending.values()].flat().find((r) => r.nonce === nonce && isUnsettled(r));
    if (row) this.fail(row.conversation, new Set([nonce]), reason);
  }

  /** Called before a page joins the window: a text that stands on the page was stored, even if its echo was lost. */
  beforeHistory(conversation: string, page: readonly ChatMessage[], myId: string | null): void {
    const mine = page.filter(({ fromUserId }) => fromUserId === myId);
    const rows = settleStored(this.rowsOf(conversation), mine, (row, message) => {
      const nonce = message.clientNonce || this.echoed.get(message.id);
      return nonce ? nonce === row.nonce : this.isLike(row, message);
    });
    for (const { nonce, sentId } of rows) if (sentId !== undefined) this.echoed.set(sentId, nonce);
    this.setRows(conversation, rows);
  }

  onHistory(conversation: string, loaded: readonly ChatMessage[], newestTs: number | undefined): void {
    const rows = this.rowsOf(conversation);
    if (!rows.some((r) => r.sentId !== undefined)) return;
    this.setRows(conversation, retireSettledPending(rows, new Set(loaded.map((m) => m.id)), newestTs));
  }

  onDeleted(messageId: string): void {
    this.set(retireDeletedPending(this.pending, messageId));
  }

  /** Whether a text is still on its way to one of these conversations. */
  isSendingTo(isMeant: (conversation: string) => boolean): boolean {
    return [...this.pending].some(([key, rows]) => isMeant(key) && rows.some(isUnsettled));
  }

  /** Drops the rows of conversations that are gone. With a `reason` the rows stay, and unsettled ones fail for it. */
  prune(isKept: (conversation: string) => boolean, reason?: SendFailureReason): void {
    for (const [key, rows] of this.pending) {
      if (isKept(key)) continue;
      const open = new Set(rows.filter(isUnsettled).map(({ nonce }) => nonce));
      if (reason === undefined) this.setRows(key, []);
      else if (open.size > 0) this.fail(key, open, reason);
    }
  }

  /** Called at each sign-in with the unconfirmed texts; those already written are searched for in the history. */
  restore(entries: readonly OutboxEntry[]): void {
    if (this.nonces === false) return;
    this.set(mergeRestoredPending(this.pending, entries, this.options.type));
    this.lookFor([...this.pending.values()].flat().filter(isUnsettled), 'send again');
  }

  /** How far back the history of a conversation has to be read; infinity when nothing is looked for there. */
  searchedSince(conversation: string): number {
    const since = this.rowsOf(conversation).map(({ nonce }) => this.searches.get(nonce)?.since);
    return Math.min(...since.map((time) => time ?? Number.POSITIVE_INFINITY));
  }

  /** Called when the history was read back to `ts`: a text written later that wasn't found never arrived. */
  onReadBackTo(conversation: string, ts: number): void {
    for (const { nonce, failed } of this.rowsOf(conversation)) {
      const search = this.searches.get(nonce);
      if (!search) continue;
      if (ts > search.since) {
        search.askedAt = this.options.clock.monotonic();
        continue;
      }
      this.searches.delete(nonce);
      const losses = (this.losses.get(nonce) ?? 0) + 1;
      this.losses.set(nonce, losses);
      // Later sign-ins don't look for the text again, even if it stays as failed.
      if (search.ifMissing === 'send again' && (failed !== undefined || losses < MOST_TRIES))
        this.options.sends.neverArrived(nonce);
      else if (failed === undefined) this.fail(conversation, new Set([nonce]), 'timeout');
    }
  }

  dropped(entries: readonly OutboxEntry[]): void {
    this.set(markOutboxDropped(this.pending, entries, this.options.type));
  }

  /** Takes a failed row out, to be sent anew or forgotten. */
  takeFailed(conversation: string, nonce: string): PendingSend | undefined {
    const rows = this.rowsOf(conversation);
    const row = rows.find((r) => r.nonce === nonce && r.failed !== undefined && r.sentId === undefined);
    if (row) {
      this.setRows(
        conversation,
        rows.filter((r) => r !== row),
      );
    }
    return row;
  }

  /** Drops the rows without a word to the outbox, which keeps the texts for the next sign-in. */
  reset(): void {
    this.searches.clear();
    this.echoed.clear();
    this.set(this.pending.size ? new Map() : this.pending);
  }

  stopSweep(): void {
    this.cancelSweep?.();
    this.cancelSweep = undefined;
  }

  private sweep(): void {
    if (!this.options.isLive()) {
      this.liveSince = undefined;
      return;
    }
    const now = this.options.clock.now();
    if (this.liveSince === undefined) {
      this.liveSince = now;
      return;
    }
    for (const [key, rows] of this.pending) {
      const overdue = rows.filter(
        ({ nonce, sentId, failed }) =>
          sentId === undefined &&
          failed === undefined &&
          sendIsOverdue(this.options.sends.writtenAt(nonce), now, this.liveSince),
      );
      // Before an overdue text fails, the history is searched: only the echo may have been lost.
      this.lookFor(
        overdue.filter(({ nonce }) => !this.searches.has(nonce)),
        'fail',
      );
      const given = overdue.map(({ nonce }) => nonce).filter((nonce) => !this.isLookedFor(nonce));
      if (given.length > 0) this.fail(key, new Set(given), 'timeout');
    }
  }

  private isLookedFor(nonce: string): boolean {
    const search = this.searches.get(nonce);
    return search !== undefined && this.options.clock.monotonic() - search.askedAt < SEND_SEARCH_TIMEOUT_MS;
  }

  /**
   * Begins with the time of the newest message before the text. The phone's own clock may be hours wrong, so it serves
   * only where nothing is known of the conversation.
   */
  private newNonce(conversation: string): string {
    const { type, clock, newestTs } = this.options;
    const after = newestTs(conversation) ?? clock.now() - OUTBOX_FUTURE_SKEW_MS;
    // Rounded up: a server's times may have fractions, and that message itself must not count as a later one.
    return `${NONCE_LETTER[type]}${Math.ceil(after).toString(36)}-${randomMark()}`;
  }

  /**
   * For servers that keep no nonces: whether the message may be the text that is looked for, which would stand there twice
   * if it were sent again.
   */
  private isLike(row: PendingSend, message: ChatMessage): boolean {
    const search = this.searches.get(row.nonce);
    return search !== undefined && message.ts > search.since && saysTheSame(row, message);
  }

  private lookFor(rows: readonly PendingSend[], ifMissing: Search['ifMissing']): void {
    const { type, sends, clock } = this.options;
    const asked = new Set<string>();
    for (const row of rows) {
      if (sends.writtenAt(row.nonce) === undefined) continue;
      const since = Number.parseInt(row.nonce.slice(NONCE_LETTER[type].length), 36);
      this.searches.set(row.nonce, { since, ifMissing, askedAt: clock.monotonic() });
      if (!asked.has(row.conversation)) this.options.readHistory(row);
      asked.add(row.conversation);
    }
  }

  private fail(conversation: string, nonces: ReadonlySet<string>, failed: string): void {
    this.setRows(
      conversation,
      this.rowsOf(conversation).map((row) => (nonces.has(row.nonce) ? { ...row, failed } : row)),
    );
  }

  private rowsOf(conversation: string): readonly PendingSend[] {
    return this.pending.get(conversation) ?? [];
  }

  private setRows(conversation: string, rows: readonly PendingSend[]): void {
    const before = this.rowsOf(conversation);
    if (rows === before) return;
    this.set(withPendingRows(this.pending, conversation, rows));
    this.tellOutbox(conversation, before, rows);
  }

  /** The outbox keeps each text until its row is settled, and knows why one has failed. */
  private tellOutbox(
    conversation: string,
    before: readonly PendingSend[],
    after: readonly PendingSend[],
  ): void {
    const { sends, onFailed } = this.options;
    for (const { nonce, sentId, failed } of before) {
      if (sentId !== undefined) continue;
      const row = after.find((r) => r.nonce === nonce);
      if (!row || row.sentId !== undefined) {
        this.searches.delete(nonce);
        this.losses.delete(nonce);
        sends.settle(nonce);
      } else if (row.failed !== undefined && row.failed !== failed) {
        sends.fail(nonce, row.failed);
        onFailed(conversation, row.failed);
      }
    }
  }

  private set(rows: PendingRows): void {
    if (rows === this.pending) return;
    this.pending = rows;
    if (rows.size === 0) this.stopSweep();
    else this.cancelSweep ??= this.options.clock.setTicker(DM_ACK_SWEEP_MS, () => this.sweep());
    this.options.signal.changed();
  }
}
