// Turns sealed rows into text, one after another. An opened message stays as it is: no later response of the server
// puts another text in its place, or shows it in another row as well.
// A thread may hold a thousand rows, and screens go through all of them at each change. So results are published in
// batches: the first fills a screen, the next ones are longer.

import { wipe } from '../../e2e/bytes';
import { orNull } from '../../e2e/errors';
import type { HeadAudit } from '../../e2e/message/headAudit';
import { decodeHeaderB64, type SecretHeader } from '../../e2e/message/header';
import { envelopeDigest, versionKey } from '../../e2e/message/messageKeys';
import { isRedFailure, openMessage, type SecretOpenResult } from '../../e2e/message/openMessage';
import { nextTask } from '../../platform/nextTask';
import { batch } from '../../state/signal';
import type { Ciphertexts } from './ciphertexts';
import type { Account, MessageCore } from './messageCore';
import {
  closedRow,
  type DeliveredEnvelope,
  type OpenedRowView,
  type RowWarning,
  rowKey,
  type SecretDmRow,
  type SecretRowView,
} from './messageState';
import { unwrapsOf } from './openContext';
import { type DueRow, OpeningQueue } from './openingQueue';

const ASK_AGAIN_MS = 60_000;
/** Longest stretch of work without a pause; the screen still feels smooth. */
const STRETCH_MS = 8;
const FIRST_BATCH = 16;
const BATCH_MAX = 128;

interface OpenedVersion {
  readonly digest: string;
  readonly view: OpenedRowView;
  readonly text: string;
}

/** The result of opening a row, and whether the row could be read for the first time. */
interface Outcome {
  readonly id: string;
  readonly peerId: string;
  readonly envelope: DeliveredEnvelope;
  readonly secretRow: SecretRowView;
  readonly body: string;
  readonly isFirst: boolean;
}

type Opened = Extract<SecretOpenResult, { readonly ok: true }>;

interface OpeningHooks {
  /** Called when a version is read for the first time, or again after its row has changed. */
  opened(peerId: string, row: SecretDmRow, view: OpenedRowView): void;
  /** Called for a new message that can be read once the person has accepted the friend's new keys. */
  waits(peerId: string, row: SecretDmRow): void;
}

/**
 * The server's time of what the row holds: that of the edit if it is one, otherwise that of the message. If any `editedAt`
 * counted, the server could put an answer below another question unnoticed.
 */
export const rowTime = ({ editedAt = 0, ts, envelope }: SecretDmRow): number =>
  headerOf(envelope?.header ?? '')?.kind === 'edit' ? Math.max(editedAt, ts) : ts;
const isLeftOut = ({ ct, ctLen }: DeliveredEnvelope): boolean => ct === '' && ctLen !== undefined;
const identityOf = ({ from, uuid }: SecretHeader): string => `${from.userId}\0${uuid}`;

class Books {
  readonly versions = new Map<string, OpenedVersion>();
  /** The highest edit number that was shown of each message. */
  readonly shownSeq = new Map<string, number>();
  /** The row of each message, and by how much the server's time of that row differs from the signed one. */
  readonly rowOf = new Map<string, { readonly id: string; readonly off: number }>();
  readonly messageOf = new Map<string, string>();
  /** Rows that arrived live, and those of them that have not been announced yet. */
  readonly live = new Set<string>();
  readonly unannounced = new Set<string>();
  /**
   * Row versions for which the sender's rosters were requested (`asked`) and have arrived (`fetched`); `own…`: the
   * account's own.
   */
  readonly asked = new Set<string>();
  readonly fetched = new Set<string>();
  readonly ownAsked = new Set<string>();
  readonly ownFetched = new Set<string>();
  /** Row versions with the alerts that they have raised. */
  readonly alerted = new Set<string>();
  /** Rows whose long text the server did not deliver; a timer tries again. */
  readonly putOff = new Set<string>();
}

export class Opening {
  private books = new Books();
  private queue = new OpeningQueue();
  /** Results that have not been published yet, by `rowKey`. */
  private outcomes = new Map<string, Outcome>();
  private isRunning = false;

  constructor(
    private readonly core: MessageCore,
    private readonly ciphertexts: Ciphertexts,
    private readonly hooks: OpeningHooks,
  ) {}

  reset(): void {
    this.books = new Books();
    this.queue = new OpeningQueue();
    this.outcomes = new Map();
  }

  noteLive(peerId: string, id: string): void {
    const key = rowKey(peerId, id);
    // A device without any keys doesn't follow the account's identities, so it can't judge later what came now.
    if (this.core.identity.state.vault?.kind !== 'none') this.books.live.add(key);
    this.books.unannounced.add(key);
  }

  /**
   * Opens rows, `anew` also those that are open already; pass the newest first. Those that need something from the server
   * are opened once it has come.
   */
  open(peerId: string, ids: readonly string[], anew = false): void {
    this.queue.add(peerId, ids, anew);
    void this.run();
  }

  private async run(): Promise<void> {
    if (this.isRunning) return;
    this.isRunning = true;
    const { clock } = this.core.sync;
    let batchSize = FIRST_BATCH;
    let start = clock.monotonic();
    for (;;) {
      const hadSingles = this.queue.hasSingles;
      const row = this.queue.take();
      if (row) await this.openOne(row).catch(() => {});
      else if (this.outcomes.size === 0) break;
      if (!row || (hadSingles && !this.queue.hasSingles) || this.outcomes.size >= batchSize) {
        this.tell();
        batchSize = Math.min(2 * batchSize, BATCH_MAX);
      } else if (clock.monotonic() - start < STRETCH_MS) continue;
      await nextTask();
      start = clock.monotonic();
    }
    this.isRunning = false;
  }

  private tell(): void {
    const { core, outcomes } = this;
    this.outcomes = new Map();
    try {
      batch(() => {
        for (const peerId of new Set([...outcomes.values()].map((outcome) => outcome.peerId))) {
          core.patchRows(peerId, (row) => {
            const { envelope, body = '', secretRow } = outcomes.get(rowKey(peerId, row.id)) ?? {};
            return secretRow && row.envelope === envelope ? { ...row, body, secretRow } : row;
          });
        }
        for (const { id, peerId, secretRow, isFirst } of outcomes.values()) {
          const row = isFirst && core.find(peerId, id);
          if (row && secretRow.state === 'ok' && row.secretRow === secretRow) {
            orNull(() => this.hooks.opened(peerId, row, secretRow));
          }
        }
      });
    } catch {
      // A failing listener must not keep other rows from being opened.
    }
  }

  private show(
    id: string,
    peerId: string,
    envelope: DeliveredEnvelope,
    secretRow: SecretRowView,
    body = '',
    isFirst = false,
  ): void {
    this.outcomes.set(rowKey(peerId, id), { id, peerId, envelope, secretRow, body, isFirst });
    void this.run();
  }

  /** Fetches a long text separately, so that other messages don't wait for it. */
  private async fetchText(account: Account, peerId: string, id: string, envelope: DeliveredEnvelope) {
    const answer = await this.ciphertexts.fetch(id, envelope.header);
    if (this.core.account !== account) return;
    if (answer === 'later') return this.fetchLater(account, peerId, id);
    if (answer === 'gone') return this.show(id, peerId, envelope, closedRow('stale'));
    const { ctLen: _ctLen, ...rest } = envelope;
    this.core.windows.change(peerId, id, (row) =>
      row.envelope === envelope ? { ...row, envelope: { ...rest, ct: answer.ct } } : row,
    );
    this.open(peerId, [id]);
  }

  private fetchLater(account: Account, peerId: string, id: string): void {
    const { putOff } = this.books;
    const key = rowKey(peerId, id);
    if (putOff.has(key)) return;
    putOff.add(key);
    this.core.sync.clock.setTimer(ASK_AGAIN_MS, () => {
      putOff.delete(key);
      if (this.core.account === account) this.open(peerId, [id]);
    });
  }

  private async openOne({ id, peerId, anew }: DueRow): Promise<void> {
    const { core, books } = this;
    const { vault, account } = core;
    const name = rowKey(peerId, id);
    if (this.outcomes.has(name)) this.tell();
    const row = core.find(peerId, id);
    const envelope = row?.envelope;
    if (!account || !envelope || (row.secretRow.state === 'ok' && !anew)) return;
    if (isLeftOut(envelope)) return void this.fetchText(account, peerId, id, envelope);
    const digest = envelopeDigest(envelope);
    const key = `${id} ${digest}`;
    const fetched = books.fetched.has(key);
    const { userId } = account;
    const [context, hk] = await Promise.all([
      vault.messageContext(userId, peerId).catch(() => null),
      vault.hkContext(userId).catch(() => null),
    ]);
    if (core.account !== account) return;
    if (!context) return this.show(id, peerId, envelope, closedRow('no-key'));
    const { own, peer, sdId: mySdId } = context;
    const result = await openMessage(envelope, {
      myUserId: userId,
      peerId,
      mySdId,
      pins: { own, peer },
      rowAt: rowTime(row),
      fetched,
      ownFetched: books.ownFetched.has(key),
      rowIsNew: books.live.has(name),
      ...unwrapsOf(vault, userId, hk),
    });
    if (result.ok) wipe(result.ck);
    if (core.account !== account) return;
    if (result.audit) void this.audit(account, peerId, id, envelope, key, result.audit);
    if (result.ok) return this.takeOpened(peerId, row, envelope, result, digest);
    const { header } = result;
    // Until this device is let in, nothing can come that would tell more.
    const reason = result.reason === 'stale' && !own ? 'no-key' : result.reason;
    const named = header && { uuid: header.uuid, editSeq: header.editSeq, kind: header.kind };
    this.show(id, peerId, envelope, { ...closedRow(reason, { red: isRedFailure(reason) }), ...named });
    const isMessage = row.fromUserId === peerId && header?.kind !== 'control';
    if (reason === 'pending' && isMessage && this.takeUnannounced(peerId, id)) this.hooks.waits(peerId, row);
    const isUnknown = reason === 'stale' || reason === 'unknown-device';
    if (isUnknown && core.isClaimed && !fetched && !books.asked.has(key)) {
      books.asked.add(key);
      const whose = header?.from.userId === userId ? userId : peerId;
      void core.fetchChain(whose, { anew: true }).then((known) => {
        if (known) books.fetched.add(key);
        else core.sync.clock.setTimer(ASK_AGAIN_MS, () => this.askAgain(account, peerId, id, key));
        this.open(peerId, [id]);
      });
    }
  }

  /** Tries again to learn who sent a message, after the server gave no response about it. */
  private askAgain(account: Account, peerId: string, id: string, key: string): void {
    if (this.core.account !== account || !this.books.asked.delete(key)) return;
    this.open(peerId, [id]);
  }

  private takeOpened(
    peerId: string,
    row: SecretDmRow,
    envelope: DeliveredEnvelope,
    { header, payload, warnings: found, deviceLabel }: Opened,
    digest: string,
  ): void {
    const { core, books } = this;
    const { id } = row;
    const name = rowKey(peerId, id);
    const identity = identityOf(header);
    const off = Math.abs(rowTime(row) - header.sentAt);
    const other = books.rowOf.get(identity);
    const isMoved = other !== undefined && other.id !== id;
    const isElsewhere =
      header.from.userId !== row.fromUserId ||
      header.to.userId !== row.toUserId ||
      (isMoved && other.off <= off) ||
      (books.messageOf.get(name) ?? identity) !== identity;
    if (isElsewhere) {
      this.show(id, peerId, envelope, closedRow('wrong-thread', { red: true }));
      return;
    }
    // The server has shown this message in another row before, at a time further from the signed one.
    const earlier = isMoved ? core.find(peerId, other.id) : undefined;
    if (earlier?.envelope) {
      this.show(earlier.id, peerId, earlier.envelope, closedRow('wrong-thread', { red: true }));
    }
    books.rowOf.set(identity, { id, off });
    books.messageOf.set(name, identity);

    const before = books.versions.get(versionKey(header));
    const isOther = before !== undefined && before.digest !== digest;
    const shown = books.shownSeq.get(identity) ?? -1;
    if (header.editSeq === shown && isOther) {
      const warnings: readonly RowWarning[] = [
        ...new Set([...before.view.warnings, 'equivocation' as const]),
      ];
      this.show(id, peerId, envelope, { ...before.view, warnings }, before.text);
      return;
    }
    if (header.editSeq < shown) {
      const newer = books.versions.get(versionKey({ ...header, editSeq: shown }));
      if (newer) this.show(id, peerId, envelope, newer.view, newer.text);
      return;
    }
    const { text, allowForwardOut, replyTo, forwardedFrom } = payload;
    const view: OpenedRowView = {
      state: 'ok',
      red: false,
      kind: header.kind,
      uuid: header.uuid,
      editSeq: header.editSeq,
      sentAt: header.sentAt,
      allowForwardOut,
      ...(replyTo && { replyTo }),
      ...(forwardedFrom !== undefined && { forwardedFrom }),
      deviceLabel,
      fromUserId: header.from.userId,
      toUserId: header.to.userId,
      warnings: isOther ? [...found, 'equivocation'] : found,
    };
    books.shownSeq.set(identity, header.editSeq);
    books.versions.set(versionKey(header), { digest, view, text });
    this.show(id, peerId, envelope, view, text, true);
  }

  /** Whether the row arrived live and has not been announced yet; true only once. */
  takeUnannounced(peerId: string, id: string): boolean {
    return this.books.unannounced.delete(rowKey(peerId, id));
  }

  /** Acts on what a message says about the rosters that its sender saw. */
  private async audit(
    account: Account,
    peerId: string,
    id: string,
    { header, ct, sig }: DeliveredEnvelope,
    key: string,
    { alerts, taintPeer, ownFetch }: HeadAudit,
  ): Promise<void> {
    const { core, books } = this;
    if (taintPeer) {
      const pin = await core.vault
        .noteSplitView(account.userId, peerId, { header, ct, sig })
        .catch(() => null);
      if (pin) void core.identity.contacts.fetch(peerId);
    }
    for (const alert of alerts) {
      // Each alert makes rows with a warning open anew, which must not raise it again.
      if (books.alerted.has(`${key} ${alert}`)) continue;
      books.alerted.add(`${key} ${alert}`);
      void core.identity.alerts.noteHead(alert, peerId);
    }
    if (!ownFetch || books.ownAsked.has(key)) return;
    books.ownAsked.add(key);
    if (!(await core.identity.own.sync()) || core.account !== account) return;
    books.ownFetched.add(key);
    this.open(peerId, [id], true);
  }

  private wasFetched({ id, envelope }: SecretDmRow): boolean {
    return envelope !== null && this.books.fetched.has(`${id} ${envelopeDigest(envelope)}`);
  }

  private reopen(isMeant: (row: SecretDmRow) => boolean, anew = false): void {
    for (const [peerId, { messages }] of this.core.state.byPeer) {
      const ids = messages
        .filter((row) => !this.queue.has(peerId, row.id) && isMeant(row))
        .map(({ id }) => id);
      if (ids.length > 0) this.open(peerId, ids.reverse(), anew);
    }
  }

  /** Tries rows again that waited for news about their senders. */
  reopenWaiting(): void {
    this.reopen((row) => {
      const { state } = row.secretRow;
      return (
        ['stale', 'pending', 'opening', 'earlier', 'forgotten'].includes(state) ||
        (['unknown-device', 'not-for-device'].includes(state) && this.wasFetched(row))
      );
    });
    // Newer rosters may list the devices to which these messages were sent.
    this.reopen(({ secretRow: view }) => view.state === 'ok' && view.warnings.includes('audience'), true);
  }

  /** Opens a friend's messages from removed devices anew, so that they show a warning about that. */
  devicesChanged(peerId: string, listed: ReadonlySet<string>): void {
    const isUnnoted = ({ fromUserId, envelope, secretRow: view }: SecretDmRow) =>
      fromUserId === peerId &&
      view.state === 'ok' &&
      !view.warnings.includes('removed-device') &&
      !listed.has(headerOf(envelope!.header)!.from.sdId);
    const rows = this.core.thread(peerId).messages.filter(isUnnoted);
    const ids = rows.map(({ id }) => id).reverse();
    if (ids.length > 0) this.open(peerId, ids, true);
  }

  /** Tries rows again that had no key, as this device has more keys now. */
  reopenNoKey(): void {
    this.reopen(({ secretRow: { state } }) => state === 'no-key' || state === 'not-for-device');
  }

  /** Opens a thread anew after the friend's identity, or the own, has lost or regained its trust. */
  reopenThread(peerId: string): void {
    const ids = this.core.thread(peerId).messages.map(({ id }) => id);
    this.open(peerId, ids.reverse(), true);
  }

  /** The row for a message from the server. If it is the very same message as before, its opened text is kept. */
  rowFor(peerId: string, message: Omit<SecretDmRow, 'secretRow'>): SecretDmRow {
    const { envelope, id } = message;
    if (!envelope) return { ...message, body: '', secretRow: closedRow('bad-header', { red: true }) };
    const held = this.core.find(peerId, id);
    const isSame =
      held?.envelope &&
      held.fromUserId === message.fromUserId &&
      held.toUserId === message.toUserId &&
      held.ts === message.ts &&
      held.editedAt === message.editedAt &&
      held.envelope.header === envelope.header &&
      held.envelope.sig === envelope.sig &&
      (held.envelope.ct === envelope.ct || isLeftOut(envelope));
    if (!isSame) return { ...message, body: '', secretRow: closedRow('opening') };
    const { body, secretRow } = held;
    return { ...message, body, secretRow, envelope: secretRow.state === 'ok' ? held.envelope! : envelope };
  }
}

export const headerOf = (headerB64: string): SecretHeader | null =>
  orNull(() => decodeHeaderB64(headerB64).header);
