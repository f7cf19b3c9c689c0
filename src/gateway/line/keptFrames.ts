// What waits to be written, and the texts that were written and not answered yet: those stay until the server's
// echo, a page of history or the person settles them, so that none is lost with the line or the app. So does all
// else that must arrive. What may arrive twice only stays until the server is known to have it.
import type { Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import { confirmedNonce, sendPlace } from '../../vocabulary/chat/pendingRows';
import type { SendFailureReason } from '../../vocabulary/chat/sendFailures';
import type { Frame, OutboxEntry } from '../contracts';
import { Arrivals } from './arrivals';
import type { FrameSets } from './frameSets';
import {
  dedupeOutbox,
  dropSupersededTeardown,
  OUTBOX_MAX_ENTRIES,
  requestKey,
  roomFor,
  splitExpiredOutbox,
} from './outbox';

interface KeptFramesOptions {
  readonly clock: Clock;
  readonly frameSets: FrameSets;
  /** Given all of them, oldest first, each time they change. */
  readonly store?: { save(entries: readonly OutboxEntry[]): void } | undefined;
  /** Told of entries that will not be written any more by themselves. */
  readonly onDrop?: ((entries: readonly OutboxEntry[]) => void) | undefined;
}

const isUnwritten = ({ writtenAt, failed }: OutboxEntry) => writtenAt === undefined && failed === undefined;

export class KeptFrames {
  private entries: readonly OutboxEntry[] = [];
  /** The texts that were written on the line of the moment, where all arrive in their order. */
  private readonly underWay = new Set<string>();
  /** What of the repeatable frames may still be lost with that line. */
  private readonly arrivals = new Arrivals<OutboxEntry>();
  /** Texts wait until it is known what an earlier run has left to be sent before them. */
  private isRestored: boolean;
  /** Whether the server gives the nonces of groups and channels back. */
  private confirmsAll = true;

  constructor(private readonly options: KeptFramesOptions) {
    this.isRestored = !options.store;
  }

  /** How many wait to be written. */
  get waiting(): number {
    return this.entries.filter(this.isWaiting).length;
  }

  /** The texts whose fate is open, failed ones included. */
  get sends(): readonly OutboxEntry[] {
    return this.entries.filter(({ msg }) => this.nonceOf(msg) !== undefined);
  }

  /** The person has changed something that the server is not known to have. */
  get holdsChanges(): boolean {
    return this.entries.some(({ msg }) => this.options.frameSets.repeatable.has(msg.type));
  }

  /** A text waits for the earlier ones of its conversation, as long as they may still have to go out. */
  mustWait(frame: Frame): boolean {
    const place = sendPlace(frame);
    if (place === undefined) return false;
    return !this.isRestored || this.entries.some((e) => this.holdsBack(e) && sendPlace(e.msg) === place);
  }

  add(frame: Frame): void {
    if (this.options.frameSets.dedupeOnFlush.has(frame.type)) {
      const key = requestKey(frame);
      if (this.entries.some(({ msg }) => msg.type === frame.type && requestKey(msg) === key)) return;
    }
    this.set([...this.entries, { msg: frame, queuedAt: this.options.clock.now() }]);
    this.makeRoom();
  }

  /** A frame went out without having waited here. */
  wrote(frame: Frame): void {
    if (frame.type === 'ping') this.arrivals.pinged();
    const nonce = this.nonceOf(frame);
    const queuedAt = this.options.clock.now();
    if (nonce !== undefined) {
      this.underWay.add(nonce);
      this.set([...this.entries, { msg: frame, queuedAt, writtenAt: queuedAt }]);
    } else if (this.staysUntilProven(frame)) {
      const entry = { msg: frame, queuedAt };
      this.arrivals.add(entry);
      this.set([...this.entries, entry]);
    }
  }

  /** Only the answer to another ping can tell whether all has arrived. */
  get needsPing(): boolean {
    return this.arrivals.needsPing;
  }

  /** The server has answered a ping. */
  ponged(): void {
    const arrived = this.arrivals.ponged();
    if (arrived.size > 0) this.set(this.entries.filter((entry) => !arrived.has(entry)));
  }

  /** Joining a call again makes the leave pointless that still waits. */
  dropSuperseded(frame: Frame): void {
    this.set(dropSupersededTeardown(this.entries, frame, this.options.frameSets));
  }

  /** Nobody knows now what became of what is written and not answered. What may be repeated waits again. */
  lineLost(): void {
    this.underWay.clear();
    this.arrivals.lineLost();
  }

  /** To be called when the server has said what it can do. */
  setConfirmsAll(confirmsAll: boolean): void {
    this.confirmsAll = confirmsAll;
    if (!confirmsAll) this.set(this.entries.filter(this.canSettle));
  }

  /** Takes in what an earlier run of the app has left. */
  restore(saved: readonly OutboxEntry[]): void {
    this.isRestored = true;
    const held = new Set(this.entries.flatMap(({ msg }) => this.keyOf(msg) ?? []));
    const { ephemeral } = this.options.frameSets;
    // An earlier version may have kept what doesn't wait any more.
    const missing = saved.filter(({ msg }) => !ephemeral.has(msg.type) && !held.has(this.keyOf(msg) ?? ''));
    const all = [...this.entries, ...missing].filter(this.canSettle);
    this.set(all.sort((a, b) => a.queuedAt - b.queuedAt));
    this.dropExpired();
    this.makeRoom();
  }

  /** Writes what waits, in its order; `write` says whether the line took it. */
  flush(write: (frame: Frame) => boolean): void {
    if (!this.entries.some(this.isWaiting)) return;
    this.dropExpired();
    const heldBack = new Set<string>();
    const free = this.entries.filter((entry) => {
      const place = sendPlace(entry.msg);
      if (place !== undefined && (!this.isRestored || this.isDoubtful(entry))) heldBack.add(place);
      return this.isWaiting(entry) && !heldBack.has(place ?? '');
    });
    if (free.length === 0) return;
    const { kept: going, collapsed } = dedupeOutbox(free, this.options.frameSets);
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
      else if (this.staysUntilProven(entry.msg)) this.arrivals.add(entry);
    }
    if (failedAt >= 0) this.set(this.afterWriting(before, new Set(gone)));
  }

  /** When a text was last written; undefined while it waits. */
  writtenAt(nonce: string): number | undefined {
    return this.find(nonce)?.writtenAt;
  }

  /** The text is stored, or the person has let go of it. */
  settle(nonce: string): void {
    const entry = this.find(nonce);
    if (entry) this.set(this.entries.filter((e) => e !== entry));
  }

  fail(nonce: string, failed: SendFailureReason): void {
    this.replace(nonce, (entry) => (entry.failed === failed ? entry : { ...entry, failed }));
  }

  /** The text never arrived: it waits for its turn again. */
  sendAgain(nonce: string): void {
    this.replace(nonce, ({ msg, queuedAt }) => ({ msg, queuedAt }));
  }

  clear(): void {
    const open = this.entries.filter((entry) => entry.failed === undefined);
    this.set([]);
    this.report(open);
  }

  /** Lets go of everything, and leaves what is saved as it is. */
  forget(): void {
    this.entries = [];
  }

  private isWaiting = (entry: OutboxEntry): boolean => isUnwritten(entry) && !this.arrivals.has(entry);

  private staysUntilProven = ({ type }: Frame): boolean =>
    this.arrivals.isAnswering && this.options.frameSets.repeatable.has(type);

  /** Without an answer to come, nothing is left to wait for once a text is written. */
  private canSettle = (entry: OutboxEntry): boolean =>
    isUnwritten(entry) || this.nonceOf(entry.msg) !== undefined;

  private nonceOf(frame: Frame): string | undefined {
    const isSettled = this.confirmsAll || frame.type === 'dm-send' || this.mustArrive(frame);
    return isSettled ? this.keyOf(frame) : undefined;
  }

  private mustArrive = ({ type }: Frame): boolean => this.options.frameSets.mustArrive.has(type);

  /** The nonce of a text, or what else a frame is known by that somebody settles. */
  private keyOf(frame: Frame): string | undefined {
    const field = this.options.frameSets.mustArrive.get(frame.type);
    return field === undefined ? confirmedNonce(frame) : String(frame[field]);
  }

  private find(nonce: string): OutboxEntry | undefined {
    return this.entries.find(({ msg }) => this.keyOf(msg) === nonce);
  }

  private replace(nonce: string, change: (entry: OutboxEntry) => OutboxEntry): void {
    const entry = this.find(nonce);
    const next = entry && change(entry);
    if (entry !== next) this.set(this.entries.map((e) => (e === entry ? next! : e)));
  }

  private isDoubtful({ msg, writtenAt, failed }: OutboxEntry): boolean {
    if (writtenAt === undefined || failed !== undefined) return false;
    return !this.underWay.has(confirmedNonce(msg) ?? '');
  }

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
    const waiting = this.entries.filter((entry) => this.isWaiting(entry) && !this.mustArrive(entry.msg));
    this.giveUp(splitExpiredOutbox(waiting, this.options.clock.now()).dropped);
  }

  private makeRoom(): void {
    const waiting = this.entries.filter(this.isWaiting);
    this.giveUp(roomFor(waiting, OUTBOX_MAX_ENTRIES, this.options.frameSets));
  }

  /** These won't go out by themselves. Of a text the person decides, and so it stays. */
  private giveUp(dropped: readonly OutboxEntry[]): void {
    if (dropped.length === 0) return;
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
    if (entries.length > 0) this.options.onDrop?.(entries);
  }

  private set(entries: readonly OutboxEntry[]): void {
    if (entries === this.entries) return;
    this.entries = entries;
    try {
      this.options.store?.save(entries);
    } catch {
      // What is in memory goes on without its copy.
    }
  }
}
