// The secret threads as the server describes them, and what the person does in them besides writing.

import { UnreadCounts } from '../../gateway/chats/unreadCounts';
import { KeyedTimers } from '../../gateway/line/keyedTimers';
import { applyReaction } from '../../vocabulary/chat/messages';
import { TYPING_AUTOCLEAR_MS } from '../../vocabulary/chat/timing';
import type { MessageFrames } from '../frames';
import type { LookedAt } from '../lookedAt';
import { certifiedView } from '../sync/syncState';
import type { Editing } from './editing';
import type { MessageCore } from './messageCore';
import { isShut, readEnvelope, type SecretDmRow, type SecretThreadSummary } from './messageState';
import { headerOf, type Opening } from './opening';
import type { SecretSending } from './sending';

interface ThreadParts {
  readonly opening: Opening;
  readonly sending: SecretSending;
  readonly editing: Editing;
  readonly lookedAt: LookedAt;
  readonly onReadElsewhere: (peerId: string, upToTs: number) => void;
  readonly onMissed: (peerId: string, sentAt: number) => void;
}

/**
 * Whether the row can count as unread: a friend wrote it, and it is more than a change of the consent to forwarding.
 */
const isCounted = (row: Pick<SecretDmRow, 'fromUserId' | 'envelope'>, peerId: string): boolean =>
  row.fromUserId === peerId && (row.envelope ? headerOf(row.envelope.header)?.kind : undefined) !== 'control';

export class SecretThreads {
  /** The thread on the screen; others are requested when they are opened. */
  private openPeer: string | null = null;
  private readonly counts: UnreadCounts;
  private readonly typingTimers: KeyedTimers;
  /**
   * Last activity of each thread when the server last listed it. Messages up to then are in its unread count already.
   */
  private readonly listedAt = new Map<string, number>();
  /**
   * Threads that lack what the server has listed, or still hold what was deleted, until their newest page comes. Live
   * messages alone don't fill such a gap.
   */
  private readonly lacking = new Set<string>();
  /** Ids of deleted messages: a page that the server read before may still bring them. */
  private readonly gone = new Set<string>();
  /**
   * `isListed`: the server has listed this account's threads. `isBack`: it has yet to do so again after a reconnection.
   */
  private isListed = false;
  private isBack = false;

  constructor(
    private readonly core: MessageCore,
    private readonly parts: ThreadParts,
  ) {
    this.typingTimers = new KeyedTimers(core.sync.clock);
    this.counts = new UnreadCounts({
      signal: { changed: () => this.list(core.state.threads) },
      sendMark: (names, upToTs) => core.sync.send({ type: 'dm-read', secret: true, ...names, upToTs }),
    });
  }

  reset(): void {
    this.openPeer = null;
    this.isListed = false;
    this.isBack = false;
    this.typingTimers.stopAll();
    for (const held of [this.listedAt, this.lacking, this.gone]) held.clear();
    this.counts.keep(() => false);
  }

  // Frames.

  listed(threads: readonly SecretThreadSummary[]): void {
    const { core } = this;
    const before = new Map(core.state.threads.map((thread) => [thread.id, thread]));
    for (const { id, lastActivityTs, unread } of threads) {
      this.listedAt.set(id, lastActivityTs);
      const { place, list, cuts } = core.windows.at(id);
      if (place !== 'present' && (list || unread > 0) && cuts.at(-1) !== lastActivityTs) this.lacking.add(id);
    }
    this.list(threads);
    this.counts.recount(threads, () => false);
    // The server may count what was just read, and counts changes of the consent to forwarding. What is left is told by
    // the history, once it is whole.
    for (const { id } of threads) if (!this.lacking.has(id)) this.countFromMark(id);
    this.leaveOutLookedAt();
    if (this.isBack) for (const thread of core.state.threads) this.catchUp(thread, before.get(thread.id));
    this.isBack = false;
    this.isListed = true;
    this.loadMissed();
  }

  /** Puts the threads on the screens, with what is unread in them and the latest active first. */
  private list(threads: readonly Omit<SecretThreadSummary, 'unread'>[]): void {
    const counted = threads.map(({ id, lastActivityTs }) => {
      return { id, lastActivityTs, unread: this.counts.unread.get(id) ?? 0 };
    });
    this.core.set({ threads: counted.sort((a, b) => b.lastActivityTs - a.lastActivityTs) });
  }

  /**
   * The server still counts messages that the person looked at but this phone could not open; they are not unread here.
   */
  private leaveOutLookedAt(): void {
    const userId = this.core.account?.userId ?? '';
    for (const { id, lastActivityTs } of this.core.state.threads) {
      if (lastActivityTs <= this.parts.lookedAt.upTo(userId, id)) this.counts.markRead(id);
    }
  }

  /** Announces what was written, or read on another device, while the connection was down. */
  private catchUp({ id, lastActivityTs, unread }: SecretThreadSummary, before?: SecretThreadSummary): void {
    if (unread > 0 && lastActivityTs > (before?.lastActivityTs ?? 0)) this.parts.onMissed(id, lastActivityTs);
    else if (unread === 0 && before?.unread) this.parts.onReadElsewhere(id, lastActivityTs);
  }

  private rowOf(message: MessageFrames['dm']['message'], peerId: string): Omit<SecretDmRow, 'secretRow'> {
    const { toUserId, envelope, ...rest } = message;
    const me = this.core.account?.userId ?? '';
    const to = toUserId ?? (message.fromUserId === me ? peerId : me);
    return { ...rest, toUserId: to, envelope: readEnvelope(envelope) };
  }

  arrived(message: MessageFrames['dm']['message']): void {
    const { core, parts } = this;
    const me = core.account?.userId;
    const peerId = message.fromUserId === me ? message.toUserId : message.fromUserId;
    const row = this.rowOf(message, peerId);
    const { id, ts } = row;
    parts.sending.stored([row.envelope?.header]);
    const isNew = !core.find(peerId, id);
    if (isNew) {
      // Only the list tells whether others were missed before this one, and the connection may break before it comes.
      if ((this.isBack || !this.isListed) && core.windows.at(peerId).place !== 'present')
        this.lacking.add(peerId);
      parts.opening.noteLive(peerId, id);
      const opened = parts.opening.rowFor(peerId, row);
      core.windows.add(peerId, { withUserId: peerId }, opened, this.lastTsOf(peerId));
      core.tidy(peerId);
      if (peerId !== this.openPeer) core.windows.shorten(peerId);
    }
    const isUnread =
      isNew &&
      isCounted(row, peerId) &&
      (row.deliveredAt === undefined || ts > (this.listedAt.get(peerId) ?? 0));
    if (isUnread) this.counts.add(peerId, false);
    this.bump(peerId, ts);
    parts.opening.open(peerId, [id]);
  }

  private bump(peerId: string, ts: number): void {
    const bumped = { id: peerId, lastActivityTs: Math.max(this.lastTsOf(peerId), ts) };
    this.list([bumped, ...this.core.state.threads.filter(({ id }) => id !== peerId)]);
  }

  private lastTsOf(peerId: string): number {
    return this.core.state.threads.find(({ id }) => id === peerId)?.lastActivityTs ?? 0;
  }

  page(frame: MessageFrames['dm-history']): void {
    const { core, parts } = this;
    const { windows } = core;
    const { withUserId: peerId, before, readUpTo = null, readAt = null } = frame;
    const rows = frame.messages
      .map((message) => this.rowOf(message as MessageFrames['dm']['message'], peerId))
      // Drops rows that belong to somebody else's thread.
      .filter(({ fromUserId, toUserId }) => [fromUserId, toUserId].includes(peerId));
    parts.sending.stored(rows.map(({ envelope }) => envelope?.header));
    const messages = rows
      .filter(({ id }) => !this.gone.has(id))
      .map((row) => parts.opening.rowFor(peerId, row));
    const page = { ...frame, messages };
    const readBackTo = windows.readBackBy(peerId, page);
    if (windows.takePage(peerId, page)) core.tidy(peerId);
    if (windows.at(peerId).place === 'present') this.lacking.delete(peerId);
    core.setThread(peerId, { loading: false, ...(before === undefined && { readUpTo, readAt }) });
    parts.opening.open(peerId, messages.map(({ id }) => id).reverse());
    if (readBackTo === undefined) return;
    parts.sending.readBackTo(peerId, readBackTo);
    this.countFromMark(peerId);
    windows.readOn(peerId, page, parts.sending.searchedSince(peerId), peerId === this.openPeer);
    this.loadMissed();
  }

  /** Lowers the unread count to what was written since the person last read here, if all of that is loaded. */
  private countFromMark(peerId: string): void {
    if (!this.counts.unread.get(peerId)) return;
    const readUpTo = this.counts.settleMark(peerId) ?? 0;
    const newer = this.core.windows.at(peerId).loadedSince(readUpTo);
    const left = newer?.filter((row) => row.ts > readUpTo && isCounted(row, peerId));
    this.counts.lower(peerId, left?.length, undefined);
  }

  edited(messageId: string, editedAt: number, sealed: unknown): void {
    const { core, parts } = this;
    const envelope = readEnvelope(sealed);
    const header = envelope && headerOf(envelope.header);
    if (!header) return;
    const { from, to, editSeq } = header;
    parts.editing.landed(messageId, { header: envelope.header, editSeq });
    // The frame doesn't name the thread, but its author did.
    const peerId = from.userId === core.account?.userId ? to.userId : from.userId;
    core.windows.change(peerId, messageId, ({ secretRow: _secretRow, ...row }) =>
      parts.opening.rowFor(peerId, { ...row, envelope, editedAt }),
    );
    parts.opening.open(peerId, [messageId]);
  }

  deleted(messageId: string): void {
    this.parts.editing.drop(messageId);
    this.gone.add(messageId);
    for (const peerId of this.core.windows.keys()) {
      if (!this.core.find(peerId, messageId)) continue;
      this.uncount(peerId, messageId);
      this.core.removeRow(peerId, messageId);
    }
  }

  /**
   * Lowers the unread count when an unread message is deleted. The newest of the friend's messages are the unread ones.
   */
  private uncount(peerId: string, messageId: string): void {
    const unread = this.counts.unread.get(peerId) ?? 0;
    if (unread === 0) return;
    const theirs = this.core.thread(peerId).messages.filter((row) => isCounted(row, peerId));
    const gone = theirs.slice(-unread).find(({ id }) => id === messageId);
    // While some are missing, only those that came live are known to be the newest.
    if (!gone || (this.lacking.has(peerId) && !this.core.windows.cameLive(gone))) return;
    this.counts.lower(peerId, unread - 1, undefined);
    if (unread === 1) this.parts.onReadElsewhere(peerId, gone.ts);
  }

  reacted({ messageId, ...change }: MessageFrames['dm-reaction']): void {
    this.core.patchRow(messageId, (row) => applyReaction(row, change) as SecretDmRow);
  }

  pinned({ messageId, pinned, pinnedAt, userId }: MessageFrames['dm-pinned']): void {
    this.core.patchRow(messageId, (row) => {
      const { pinnedAt: _at, pinnedBy: _by, ...bare } = row;
      return pinned ? { ...bare, ...(pinnedAt && { pinnedAt }), ...(userId && { pinnedBy: userId }) } : bare;
    });
  }

  friendTypes(peerId: string, typing: boolean): void {
    this.core.setThread(peerId, { typing });
    if (typing) this.typingTimers.start(peerId, TYPING_AUTOCLEAR_MS, () => this.friendTypes(peerId, false));
    else this.typingTimers.stop(peerId);
  }

  receipt({ byUserId, state, upToTs, readAt }: MessageFrames['dm-receipt']): void {
    const { core } = this;
    const thread = core.thread(byUserId);
    if (state === 'read') {
      if (upToTs > (thread.readUpTo ?? 0)) {
        core.setThread(byUserId, { readUpTo: upToTs, readAt: readAt ?? null });
      }
      return;
    }
    const me = core.account?.userId;
    const isDelivered = (row: SecretDmRow) =>
      row.fromUserId === me && row.deliveredAt === undefined && row.ts <= upToTs;
    core.patchRows(byUserId, (row) => (isDelivered(row) ? { ...row, deliveredAt: upToTs } : row));
  }

  readElsewhere(frame: MessageFrames['read-elsewhere']): void {
    const { unread } = this.counts.onReadElsewhere(frame.id, frame);
    if (!unread) this.parts.onReadElsewhere(frame.id, frame.upToTs);
  }

  /** Marks where the loaded history may have gaps, as messages may have come while the connection was down. */
  lineRenewed(): void {
    void this.parts.lookedAt.load().then(() => this.leaveOutLookedAt());
    this.counts.onConnected();
    this.isBack = this.isListed;
    for (const peerId of this.core.state.byPeer.keys()) this.core.setThread(peerId, { loading: false });
    this.core.windows.onConnected(false);
  }

  /**
   * Brings closed threads up to date, as the list shows their newest message. One page follows the other, so that nothing
   * else has to wait for all of them on a slow line.
   */
  loadMissed(): void {
    const { core, openPeer, lacking } = this;
    const isDue = (peerId: string) =>
      peerId !== openPeer &&
      lacking.has(peerId) &&
      core.windows.at(peerId).list &&
      !core.thread(peerId).loading;
    const next = core.state.threads.find(({ id }) => isDue(id));
    if (next && core.isClaimed) core.requestNewest(next.id);
  }

  // Actions of the person.

  open(peerId: string): void {
    const { core } = this;
    this.openPeer = peerId;
    if (!core.account || !core.state.enabled) return;
    if (!core.isChainFresh(peerId)) void core.fetchChain(peerId);
    core.requestNewest(peerId);
  }

  isOpen(peerId: string): boolean {
    return this.openPeer === peerId;
  }

  close(peerId: string): void {
    if (this.openPeer === peerId) this.openPeer = null;
  }

  /** Reloads the thread on the screen, as what is known of the friend may have changed. */
  openAgain(): void {
    if (this.openPeer !== null) this.open(this.openPeer);
  }

  loadOlder(peerId: string): void {
    this.core.windows.loadOlder(peerId, { withUserId: peerId });
  }

  /**
   * Tells the friend only about messages that could be opened here. On a phone that can open none, nothing counts as
   * read.
   */
  markRead(peerId: string, upToTs: number): void {
    if (!certifiedView(this.core.identity.state.vault) || this.lacking.has(peerId)) return;
    this.counts.markRead(peerId);
    const seen = this.core
      .thread(peerId)
      .messages.filter((row) => row.fromUserId === peerId && row.ts <= upToTs);
    const newest = seen.findLast(({ secretRow }) => secretRow.state === 'ok');
    if (seen.some((row) => isShut(row) && row.ts > (newest?.ts ?? 0))) {
      this.parts.lookedAt.note(this.core.account?.userId ?? '', peerId, upToTs);
    }
    if (newest) this.counts.sendRead(peerId, { withUserId: peerId }, newest.ts);
  }
}
