// Frames that wait to be written, and written ones that may still be lost. A text stays until the server's echo, a page
// of history or the person settles it, so that neither a broken connection nor the end of the app loses it; so do other
// `kept` frames. A `repeated` frame stays until the server has answered a later ping.
import type { Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import { confirmedNonce, sendPlace } from '../../vocabulary/chat/pendingRows';
import type { SendFailureReason } from '../../vocabulary/chat/sendFailures';
import type { Frame, OutboxEntry } from '../contracts';
import type { PendingChanges } from '../pendingChanges';
import {
  dedupeOutbox,
  dropReplaced,
  MOST_TRIES,
  OUTBOX_MAX_ENTRIES,
  requestKey,
  roomFor,
  splitExpiredOutbox,
} from './outboxRules';
import { type SentFrames, SOON_MS, type WithoutLine } from './sentFrames';
import { UnconfirmedFrames } from './unconfirmedFrames';

export interface OutboxOptions {
  readonly clock: Clock;
  readonly sentFrames: SentFrames;
  /** Given all entries, oldest first, each time they change. */
  readonly outboxStore?: { save(entries: readonly OutboxEntry[]): void };
  /** The outbox puts its `repeated` frames in here. */
  readonly pendingChanges?: Pick<PendingChanges, 'set'>;
  /** Called with entries that will no longer be sent automatically. */
  readonly onOutboxDrop?: (entries: readonly OutboxEntry[]) => void;
  /** Called when a change other than a text was dropped: it was too old, the outbox was full, or it broke connections. */
  readonly onChangeLost?: () => void;
  /** Called when the connection breaks before a frame that isn't repeated was confirmed: it may have arrived or not. */
  readonly onChangeInDoubt?: () => void;
}

const isText = ({ msg }: OutboxEntry) => sendPlace(msg) !== undefined;
const isUnwritten = ({ writtenAt, failed }: OutboxEntry) => writtenAt === undefined && failed === undefined;

export class Outbox {
  private entries: readonly OutboxEntry[] = [];
  /** Nonces of the texts written on the current connection, which delivers them in order. */
  private readonly underWay = new Set<string>();
  /** Frames written on the current connection that no nonce settles, and that no ping has confirmed yet. */
  private readonly unconfirmed = new UnconfirmedFrames<OutboxEntry>();
  /** Taken for granted until the first heartbeat. What is written to a server that never answers counts as arrived. */
  private answersPings = true;
  /** Until the saved entries are read, texts wait: some of those may have to go out first. */
  private isRestored: boolean;
  /** Whether the server echoes the nonces of group and channel texts too. */
  private confirmsAll = true;
  /** Whether the server has answered a ping since the sign-in. */
  private isHeard = false;
  /** How many connections in a row broke on unconfirmed changes, although the server had read from them. */
  private breaks = 0;
  /** After many such, changes wait until the connection has lasted without them: the server may fail on something else. */
  private changesWait = false;
  /** How many waiting entries may go out before the next heartbeat. */
  private allowance = OUTBOX_MAX_ENTRIES;

  constructor(private readonly options: OutboxOptions) {
    this.isRestored = !options.outboxStore;
  }

  /** The number of entries that wait to be written. */
  get waiting(): number {
    return this.entries.filter(this.isWaiting).length;
  }

  /** Entries that still wait to be settled, failed texts included, and the `later` ones that wait to be written. */
  get open(): readonly OutboxEntry[] {
    return this.entries.filter(({ msg }) => this.nonceOf(msg) !== undefined || this.wordOf(msg) === 'later');
  }

  /** True while the server has not confirmed some change by the person. */
  get holdsChanges(): boolean {
    return this.entries.some(({ msg }) => this.isChange(msg));
  }

  /** Whether the person did this and expects it to happen. Texts don't count: their rows show what became of them. */
  isChange(frame: Frame): boolean {
    const without = this.wordOf(frame);
    return without === 'repeated' || without === 'once' || this.mustArrive(frame);
  }

  /** A text waits for earlier ones of its conversation that may still have to go out; a change, while `changesWait`. */
  mustWait(frame: Frame): boolean {
    const place = sendPlace(frame);
    if (place === undefined) return this.isPutOff(frame);
    return !this.isRestored || this.entries.some((e) => this.holdsBack(e) && sendPlace(e.msg) === place);
  }

  add(frame: Frame): void {
    if (this.wordOf(frame) === 'later') {
      const key = requestKey(frame);
      if (this.entries.some(({ msg }) => msg.type === frame.type && requestKey(msg) === key)) return;
    }
    this.set([...this.entries, { msg: frame, queuedAt: this.options.clock.now() }]);
    this.makeRoom();
  }

  /** Called when a frame was written without having waited in the outbox. */
  wrote(frame: Frame): void {
    const nonce = this.nonceOf(frame);
    const queuedAt = this.options.clock.now();
    if (nonce !== undefined) {
      this.underWay.add(nonce);
      this.set([...this.entries, { msg: frame, queuedAt, writtenAt: queuedAt }]);
    } else if (this.isFollowed(frame)) {
      const entry = { msg: frame, queuedAt };
      this.unconfirmed.add(entry);
      if (this.staysUntilProven(frame)) this.set([...this.entries, entry]);
    }
  }

  /** True when only the answer to another ping can confirm all that was written. */
  get needsPing(): boolean {
    return this.unconfirmed.needsPing;
  }

  /** Called when a ping was written. */
  pinged(): void {
    this.unconfirmed.pinged();
  }

  /** Called when the server has answered a ping; drops the entries that this confirms. */
  ponged(unanswered: number): void {
    this.isHeard = true;
    const arrived = this.unconfirmed.ponged(unanswered);
    if (!this.entries.some((entry) => arrived.has(entry))) return;
    this.breaks = 0;
    this.set(this.entries.filter((entry) => !arrived.has(entry)));
  }

  /** Drops the entries that `frame` replaces. To be called before it is written or added. */
  dropReplaced(frame: Frame): void {
    this.set(dropReplaced(this.entries, frame, this.options.sentFrames));
  }

  /** Nobody knows now whether unconfirmed frames have arrived. `repeated` ones wait to be written again. */
  lineLost(): void {
    this.underWay.clear();
    this.allowance = OUTBOX_MAX_ENTRIES;
    const lost = this.unconfirmed.lineLost();
    const changes = lost.filter(({ msg }) => this.wordOf(msg) === 'repeated');
    if (changes.length < lost.length) this.options.onChangeInDoubt?.();
    // A server that is too busy to read has not failed on the changes.
    if (changes.length === 0 || !this.isHeard) return;
    this.breaks++;
    if (this.breaks <= MOST_TRIES) return;
    this.breaks = 0;
    // Only the first: the server may never have come to those behind it.
    this.giveUp(changes.slice(0, 1));
  }

  /** Called at sign-in, when the server has said what it supports. */
  signedIn(confirmsAll: boolean): void {
    this.isHeard = false;
    this.changesWait = this.breaks >= MOST_TRIES;
    this.confirmsAll = confirmsAll;
    if (!confirmsAll) this.set(this.entries.filter(this.canSettle));
  }

  /** Adds the entries that an earlier run of the app saved. */
  restore(saved: readonly OutboxEntry[]): void {
    this.isRestored = true;
    const held = new Set(this.entries.flatMap(({ msg }) => this.keyOf(msg) ?? []));
    // `soon` frames are too old by now, and an earlier version of the app may have saved types that are `now` today.
    const isOver = (msg: Frame) => this.wordOf(msg) === 'now' || this.wordOf(msg) === 'soon';
    const missing = saved.filter(({ msg }) => !isOver(msg) && !held.has(this.keyOf(msg) ?? ''));
    const all = [...this.entries, ...missing].filter(this.canSettle);
    this.set(all.sort((a, b) => a.queuedAt - b.queuedAt));
    this.dropExpired();
    this.makeRoom();
  }

  /**
   * Called with each heartbeat of the connection. However many texts wait, at most 50 go out between two of them, and
   * fewer while the server has yet to answer earlier ones: it might refuse more at once.
   */
  heartbeat(answersPings: boolean): void {
    this.answersPings = answersPings;
    this.changesWait = false;
    if (!answersPings) this.ponged(0);
    this.allowance = OUTBOX_MAX_ENTRIES - this.entries.filter(this.isUnderWay).length;
  }

  /** Writes the waiting entries in order; `write` tells whether the socket took the frame. */
  flush(write: (frame: Frame) => boolean): void {
    if (!this.entries.some(this.isWaiting)) return;
    this.dropExpired();
    const heldBack = new Set<string>();
    const ready = this.entries.filter((entry) => {
      const place = sendPlace(entry.msg);
      if (place !== undefined && (!this.isRestored || this.isDoubtful(entry))) heldBack.add(place);
      return this.isWaiting(entry) && !heldBack.has(place ?? '') && !this.isPutOff(entry.msg);
    });
    const texts = ready.filter(isText);
    const later = new Set(texts.slice(Math.max(0, this.allowance - (ready.length - texts.length))));
    const free = ready.filter((entry) => !later.has(entry));
    if (free.length === 0) return;
    this.allowance = Math.max(0, this.allowance - free.length);
    const { kept: going, collapsed } = dedupeOutbox(free, this.options.sentFrames);
    const note = collapsed > 0 ? ` (${collapsed} duplicate request(s) collapsed)` : '';
    log.info(`[gateway] flushing ${going.length} queued message(s)${note}`);

    const before = this.entries;
    // Saved as written before anything is: a crash in between must not send anything twice.
    this.set(this.afterWriting(before, new Set(free)));
    const failedAt = going.findIndex(({ msg }) => !write(msg));
    const gone = failedAt < 0 ? going : going.slice(0, failedAt);
    for (const entry of gone) {
      const nonce = this.nonceOf(entry.msg);
      if (nonce !== undefined) this.underWay.add(nonce);
      else if (this.isFollowed(entry.msg)) this.unconfirmed.add(entry);
    }
    if (failedAt >= 0) this.set(this.afterWriting(before, new Set(gone)));
  }

  /** When the text was last written to the socket; undefined while it waits. */
  writtenAt(nonce: string): number | undefined {
    return this.find(nonce)?.writtenAt;
  }

  /** Drops the text: the server has stored it, or the person discarded it. */
  settle(nonce: string): void {
    const entry = this.find(nonce);
    if (entry) this.set(this.entries.filter((e) => e !== entry));
  }

  fail(nonce: string, failed: SendFailureReason): void {
    this.replace(nonce, (entry) => (entry.failed === failed ? entry : { ...entry, failed }));
  }

  /** The server never got the text: unless it has failed, it waits again, in its old place. */
  neverArrived(nonce: string): void {
    this.replace(nonce, ({ writtenAt: _, ...entry }) => entry);
  }

  clear(): void {
    const open = this.entries.filter((entry) => entry.failed === undefined);
    this.set([]);
    this.unconfirmed.lineLost();
    this.report(open);
  }

  /** Empties the outbox in memory; the saved copy stays as it is. */
  forget(): void {
    this.hold([]);
    this.unconfirmed.lineLost();
  }

  private isWaiting = (entry: OutboxEntry): boolean => isUnwritten(entry) && !this.unconfirmed.has(entry);

  private isPutOff = (frame: Frame): boolean => this.changesWait && this.isChange(frame);

  private wordOf = ({ type }: Frame): WithoutLine => this.options.sentFrames.of(type).without;

  private staysUntilProven = (frame: Frame): boolean =>
    this.answersPings && this.wordOf(frame) === 'repeated';

  /** Whether a frame that no nonce settles is tracked until the server is known to have it. */
  private isFollowed = (frame: Frame): boolean =>
    this.answersPings && ['repeated', 'once', 'kept'].includes(this.wordOf(frame));

  /** False for a written text that the server will not confirm: nothing would ever remove it. */
  private canSettle = (entry: OutboxEntry): boolean =>
    isUnwritten(entry) || this.nonceOf(entry.msg) !== undefined;

  private nonceOf(frame: Frame): string | undefined {
    const isSettled = this.confirmsAll || frame.type === 'dm-send' || this.mustArrive(frame);
    return isSettled ? this.keyOf(frame) : undefined;
  }

  /** True for `kept` frames other than texts: they never expire. An expired text is left to the person. */
  private mustArrive = (frame: Frame): boolean =>
    this.wordOf(frame) === 'kept' && sendPlace(frame) === undefined;

  /** The value by which the frame is settled, such as a text's nonce. */
  private keyOf(frame: Frame): string | undefined {
    const { knownBy } = this.options.sentFrames.of(frame.type);
    const key = knownBy && frame[knownBy];
    return typeof key === 'string' && key !== '' ? key : undefined;
  }

  private find(nonce: string): OutboxEntry | undefined {
    return this.entries.find(({ msg }) => this.keyOf(msg) === nonce);
  }

  private replace(nonce: string, change: (entry: OutboxEntry) => OutboxEntry): void {
    const entry = this.find(nonce);
    const next = entry && change(entry);
    if (entry !== next) this.set(this.entries.map((e) => (e === entry ? next! : e)));
  }

  private isDoubtful(entry: OutboxEntry): boolean {
    return entry.writtenAt !== undefined && entry.failed === undefined && !this.isUnderWay(entry);
  }

  /** Whether the text was written on the current connection, and the server has yet to answer it. */
  private isUnderWay = ({ msg, writtenAt, failed }: OutboxEntry): boolean =>
    writtenAt !== undefined && failed === undefined && this.underWay.has(confirmedNonce(msg) ?? '');

  private holdsBack(entry: OutboxEntry): boolean {
    return this.isWaiting(entry) || this.isDoubtful(entry);
  }

  private afterWriting(
    entries: readonly OutboxEntry[],
    written: ReadonlySet<OutboxEntry>,
  ): readonly OutboxEntry[] {
    const writtenAt = this.options.clock.now();
    return entries.flatMap((entry) => {
      if (!written.has(entry) || this.staysUntilProven(entry.msg)) return [entry];
      return this.nonceOf(entry.msg) === undefined ? [] : [{ ...entry, writtenAt }];
    });
  }

  private dropExpired(): void {
    const now = this.options.clock.now();
    const waiting = this.entries.filter((entry) => this.isWaiting(entry) && !this.mustArrive(entry.msg));
    const isSoon = ({ msg }: OutboxEntry) => this.wordOf(msg) === 'soon';
    this.giveUp(splitExpiredOutbox(waiting.filter(isSoon), now, SOON_MS).dropped);
    this.giveUp(
      splitExpiredOutbox(
        waiting.filter((entry) => !isSoon(entry)),
        now,
      ).dropped,
    );
  }

  /** Texts are never dropped for others: sent later by hand, they would arrive after newer ones. */
  private makeRoom(): void {
    const others = this.entries.filter((entry) => this.isWaiting(entry) && !isText(entry));
    this.giveUp(roomFor(others, OUTBOX_MAX_ENTRIES, this.options.sentFrames));
  }

  /** Stops sending these entries. Texts stay as failed, for the person to retry or discard. */
  private giveUp(dropped: readonly OutboxEntry[]): void {
    if (dropped.length === 0) return;
    if (dropped.some(({ msg }) => this.isChange(msg))) this.options.onChangeLost?.();
    const given = new Set(dropped);
    this.set(
      this.entries.flatMap((entry) => {
        if (!given.has(entry)) return [entry];
        return this.nonceOf(entry.msg) === undefined ? [] : [{ ...entry, failed: 'outbox-dropped' }];
      }),
    );
    this.report(dropped);
  }

  private report(entries: readonly OutboxEntry[]): void {
    if (entries.length > 0) this.options.onOutboxDrop?.(entries);
  }

  private hold(entries: readonly OutboxEntry[]): void {
    this.entries = entries;
    const changes = entries.filter(({ msg }) => this.wordOf(msg) === 'repeated');
    this.options.pendingChanges?.set(changes.map(({ msg }) => msg));
  }

  private set(entries: readonly OutboxEntry[]): void {
    if (entries === this.entries) return;
    this.hold(entries);
    try {
      this.options.outboxStore?.save(entries);
    } catch {
      // The entries in memory go out all the same; only their saved copy is old.
    }
  }
}
