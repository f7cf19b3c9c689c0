import type { Cancel, Clock } from '../../platform/clock';
import type { Signal } from '../../state/signal';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { OutboxEntry } from '../../vocabulary/chat/outbox';
import {
  asSentRow,
  markOutboxDropped,
  mergeRestoredPending,
  type PendingRows,
  type PendingSend,
  pendingSendExpired,
  retireDeletedPending,
  retireSettledPending,
  type SendFrameType,
  settlePendingByNonce,
  withPendingRows,
} from '../../vocabulary/chat/pendingRows';
import { DM_ACK_SWEEP_MS } from '../../vocabulary/chat/timing';

interface PendingSendsOptions {
  readonly type: SendFrameType;
  readonly clock: Clock;
  readonly isLive: () => boolean;
  readonly signal: Signal;
}

type Extra = Readonly<Record<string, unknown>>;

const NONCE_LETTER: Record<SendFrameType, string> = { 'dm-send': '', 'group-send': 'g', 'channel-send': 'c' };

/** Neither stored, as far as is known, nor refused. */
const isUnsettled = ({ sentId, failed }: PendingSend) =>
  sentId === undefined && (failed === undefined || failed === 'timeout');

/** The messages on their way: each shows at once, and goes, fails or stays by what the server answers. */
export class PendingSends {
  private pending: PendingRows = new Map();
  /** Since when the connection has held without a break; time offline never counts against a send. */
  private liveSince: number | undefined;
  /** Whether the server echoes nonces; direct messages always carry one. */
  private nonces: boolean | undefined;
  private counter = 0;
  private readonly stopSweep: Cancel;

  constructor(private readonly options: PendingSendsOptions) {
    this.stopSweep = options.clock.setTicker(DM_ACK_SWEEP_MS, () => this.sweep());
  }

  get rows(): PendingRows {
    return this.pending;
  }

  /** One row of each conversation that has any whose fate is not known. */
  get unsettled(): readonly PendingSend[] {
    return [...this.pending.values()].flatMap((rows) => rows.find(isUnsettled) ?? []);
  }

  enqueue(
    conversation: string,
    body: string,
    extra: Extra | undefined,
    send: (nonce?: string) => void,
    communityId?: string,
  ): void {
    if (this.nonces === false) {
      send();
      return;
    }
    const { type, clock } = this.options;
    const now = clock.now();
    const nonce = `${NONCE_LETTER[type]}${now.toString(36)}-${(++this.counter).toString(36)}`;
    const row: PendingSend = {
      nonce,
      toUserId: conversation,
      ...(communityId === undefined ? {} : { communityId }),
      body,
      queuedAt: now,
      ...(extra ? { extra } : {}),
    };
    this.setRows(conversation, [...this.rowsOf(conversation), row]);
    send(nonce);
  }

  onAuthOk(echoesNonces: boolean): void {
    this.liveSince = this.options.clock.now();
    if (this.options.type === 'dm-send') return;
    this.nonces = echoesNonces;
    if (!echoesNonces) this.set(this.pending.size ? new Map() : this.pending);
  }

  /** `keep`: the thread shows older history, so the row stays until the message itself can be seen. */
  onEcho(conversation: string, message: ChatMessage, keep: boolean): void {
    if (!message.clientNonce) return;
    const rows = this.rowsOf(conversation);
    if (!rows.some((r) => r.nonce === message.clientNonce)) return;
    const isIt = (row: PendingSend) => row.nonce === message.clientNonce;
    this.setRows(
      conversation,
      keep ? rows.map((r) => (isIt(r) ? asSentRow(r, message) : r)) : rows.filter((r) => !isIt(r)),
    );
  }

  onRejected(nonce: string, reason: string, conversation?: string): void {
    const among = conversation === undefined ? [...this.pending.keys()] : [conversation];
    const holder = among.find((key) => this.rowsOf(key).some((r) => r.nonce === nonce));
    if (holder === undefined) return;
    this.setRows(
      holder,
      this.rowsOf(holder).map((r) => (r.nonce === nonce && isUnsettled(r) ? { ...r, failed: reason } : r)),
    );
  }

  /** Before a page joins the window: a message that stands in it was sent, whatever became of its echo. */
  beforeHistory(conversation: string, page: readonly ChatMessage[], myId: string | undefined): void {
    const rows = this.rowsOf(conversation);
    if (rows.length) this.setRows(conversation, settlePendingByNonce(rows, page, myId));
  }

  onHistory(conversation: string, loaded: readonly ChatMessage[], newestPageTs: number | undefined): void {
    const rows = this.rowsOf(conversation);
    if (!rows.some((r) => r.sentId !== undefined)) return;
    this.setRows(conversation, retireSettledPending(rows, new Set(loaded.map((m) => m.id)), newestPageTs));
  }

  onDeleted(messageId: string): void {
    this.set(retireDeletedPending(this.pending, messageId));
  }

  prune(isKept: (conversation: string) => boolean): void {
    for (const key of this.pending.keys()) if (!isKept(key)) this.setRows(key, []);
  }

  restore(entries: readonly OutboxEntry[]): void {
    if (this.nonces !== false) this.set(mergeRestoredPending(this.pending, entries, this.options.type));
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

  dispose(): void {
    this.stopSweep();
  }

  private sweep(): void {
    if (!this.pending.size) return;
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
      const expired = (row: PendingSend) => pendingSendExpired(row, now, this.liveSince);
      if (rows.some(expired)) {
        this.setRows(
          key,
          rows.map((r) => (expired(r) ? { ...r, failed: 'timeout' } : r)),
        );
      }
    }
  }

  private rowsOf(conversation: string): readonly PendingSend[] {
    return this.pending.get(conversation) ?? [];
  }

  private setRows(conversation: string, rows: readonly PendingSend[]): void {
    if (rows !== this.rowsOf(conversation)) this.set(withPendingRows(this.pending, conversation, rows));
  }

  private set(rows: PendingRows): void {
    if (rows === this.pending) return;
    this.pending = rows;
    this.options.signal.changed();
  }
}
