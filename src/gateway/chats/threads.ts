// The one engine under direct messages, groups and channels: loaded windows, paging, jumps into the
// past, counters, pins, typing and sends. What differs between the three comes in as a family.
import type { Clock } from '../../platform/clock';
import { LiveMap, LiveMaps } from '../../state/live';
import { Signal } from '../../state/signal';
import {
  applyEditedFrame,
  applyPinnedDelta,
  applyPinsListDelta,
  editPingsMe,
  isMentionOf,
} from '../../vocabulary/chat/conversationState';
import { newestOf } from '../../vocabulary/chat/history';
import { applyReaction, type ChatMessage } from '../../vocabulary/chat/messages';
import type { PendingSend, SendFrameType } from '../../vocabulary/chat/pendingRows';
import { refOf } from '../../vocabulary/chat/places';
import type { SendFailureCode, SendFailureReason } from '../../vocabulary/chat/sendFailures';
import { TYPING_AUTOCLEAR_MS } from '../../vocabulary/chat/timing';
import type { ConversationSummary } from '../../vocabulary/people/people';
import type { Frame, KeptSends, OutboxEntry } from '../contracts';
import { KeyedTimers } from '../line/keyedTimers';
import { frameText } from '../line/outboxRules';
import type { Send } from '../line/sentFrames';
import { BelatedAlerts, type OnAlert } from './belatedAlerts';
import { DeletedUnread } from './deletedUnread';
import type { EditedFrame, HistoryFrame, PinnedFrame, ReactionFrame } from './frames';
import { HistoryWindows, type Names } from './historyWindows';
import { NewestMessages } from './newestMessages';
import { PendingSends } from './pendingSends';
import type { ThreadFrames, threadSends } from './sends';
import { type ServerCount, UnreadCounts } from './unreadCounts';

/** The fields by which the frames of a conversation name it. */
interface Address {
  readonly names: Names;
  /** For frames that send a text or a typing notice, where they name the conversation differently. */
  readonly to?: Names;
  /** For frames about one message, where they name the conversation differently. */
  readonly beside?: Names;
}

type Removal = Extract<ThreadFrames, { readonly type: `${string}-delete${string}` }>;

interface ThreadFamily {
  readonly prefix: 'dm' | 'group' | 'channel';
  /** The type of the frame that deletes a message. */
  readonly removal: Removal['type'];
  /** Whether `onAlert` is called even while the person looks at the conversation; the callback then decides. */
  readonly alertsInView: boolean;
  /** Of what was missed, only mentions are worth a notification. */
  readonly alertsOfMentions?: boolean;
  readonly addressOf: (id: string, communityId?: string) => Address;
  /** Set where a conversation may come back: its unsent texts then stay, as failed for this reason. */
  readonly whenGone?: SendFailureCode;
}

/** Callbacks for what the person has to hear outside the conversation. */
export interface NotificationHost {
  /** A text has failed, and its conversation, which shows this, isn't open. */
  readonly onSendFailed?: (reason: SendFailureReason) => void;
  /** A text was still on its way to a conversation that is gone. */
  readonly onUnsentGone?: () => void;
  /** Ends the uploads for messages to conversations that are gone; true if there were any. */
  readonly endUploads?: (isGone: (ref: string) => boolean) => boolean;
  /** Whether the person is to be notified of what came while the line was broken. */
  readonly hearsOfMissed?: () => boolean;
  /** Whether a notification shows this message. */
  readonly isNotified?: (messageId: string) => boolean;
  /** A message that a notification may show is gone, and no other unread one can take its place. */
  readonly onMessageGone?: (messageId: string) => void;
}

export interface ThreadsOptions extends NotificationHost {
  readonly family: ThreadFamily;
  readonly clock: Clock;
  readonly send: Send<typeof threadSends>;
  readonly sends: KeptSends;
  readonly selfId: () => string | null;
  readonly isLive: () => boolean;
  readonly isBlocked?: (userId: string) => boolean;
  readonly onAlert: OnAlert;
  /** While the connection was broken, all that was unread was read on another device, or deleted. */
  readonly onAllRead: (names: Names) => void;
  /** The person has opened a conversation. */
  readonly onEnter?: (names: Names) => void;
}

export class Threads {
  readonly signal = new Signal();
  readonly windows: HistoryWindows<ChatMessage>;
  readonly counts: UnreadCounts;
  readonly newest: NewestMessages;
  readonly pins = new LiveMap<string, readonly ChatMessage[]>(this.signal);
  /** By conversation: the message that it shows when it opens. */
  readonly landings = new LiveMap<string, string>(this.signal);
  /** By conversation: who has typed there, and whether they still do. */
  readonly typing = new LiveMaps<string, string, boolean>(this.signal);
  /** By conversation: the time up to which each member has read. */
  readonly reads = new LiveMaps<string, string, number>(this.signal);
  /** By conversation: when the friend read up to their mark. Only direct messages tell. */
  readonly readTimes = new LiveMap<string, number>(this.signal);
  readonly pending: PendingSends;

  readonly family: ThreadFamily;
  readonly send: Send<typeof threadSends>;

  /** The conversation on screen. `last` stays when the person leaves it. */
  private active: string | null = null;
  /** The newest message of the conversation on screen, while the person sees it. */
  private seen: string | null = null;
  /** Whether the person has scrolled up in the conversation on screen. */
  private isReadingUp = () => false;
  private last: { readonly key: string; readonly names: Names } | null = null;

  /** Messages deleted on this connection, by id: a page that the server read before may still bring them. */
  private readonly deleted = new Set<string>();

  private readonly typingTimers: KeyedTimers;
  private readonly belated: BelatedAlerts;
  private readonly deletedUnread: DeletedUnread;
  /** The server has sent its unread counts since sign-in; `isBack`: but not yet since the last reconnect. */
  private isCounted = false;
  private isBack = false;

  constructor(private readonly options: ThreadsOptions) {
    const { clock, family, send, isLive, sends } = options;
    const { signal } = this;
    this.family = family;
    this.send = send;
    const namesOf = (key: string, communityId?: string) => family.addressOf(key, communityId).names;
    this.typingTimers = new KeyedTimers(clock);
    this.windows = new HistoryWindows({
      signal,
      clock,
      ask: (names, page) => send({ type: `${family.prefix}-history-req`, ...names, ...page }),
    });
    this.counts = new UnreadCounts({
      signal,
      sendMark: (names, upToTs) => send({ type: `${family.prefix}-read`, ...names, upToTs }),
    });
    this.newest = new NewestMessages({
      signal,
      cameLive: this.windows.cameLive,
      ask: (key) => this.windows.askNewest(key, namesOf(key)),
    });
    this.belated = new BelatedAlerts({
      counts: this.counts,
      onlyMentions: family.alertsOfMentions === true,
      isOwn: (message) => message.fromUserId === options.selfId(),
      isBlocked: (message) => this.isOfBlocked(message),
      isMention: (message) => this.countsAsMention(message),
      onAlert: options.onAlert,
      isNotified: (messageId) => options.isNotified?.(messageId) ?? false,
      onGone: (messageId) => options.onMessageGone?.(messageId),
    });
    this.deletedUnread = new DeletedUnread({
      counts: this.counts,
      windows: this.windows,
      newest: this.newest,
      selfId: options.selfId,
      isMention: (message) => this.countsAsMention(message),
      namesOf,
    });
    const type: SendFrameType = `${family.prefix}-send`;
    const readHistory = (row: PendingSend) =>
      this.windows.askNewest(row.conversation, namesOf(row.conversation, row.communityId));
    const onFailed = (key: string, reason: SendFailureReason) => {
      if (key !== this.active) options.onSendFailed?.(reason);
    };
    const newestTs = (key: string) =>
      this.newest.lastTsOf(key) || (this.windows.at(key).hasMore === false ? 0 : undefined);
    this.pending = new PendingSends({ type, clock, isLive, signal, sends, newestTs, readHistory, onFailed });
  }

  // --- Called by the screens

  sendMessage(
    key: string,
    body: string,
    extra?: Readonly<Record<string, unknown>>,
    communityId?: string,
    nonce?: string,
  ): void {
    const { prefix, addressOf } = this.family;
    const { names, to = names } = addressOf(key, communityId);
    this.pending.enqueue(
      key,
      body,
      extra,
      (clientNonce) => {
        const type = `${prefix}-send` as const;
        const frame = { type, ...to, body, ...extra, ...(clientNonce ? { clientNonce } : {}) };
        // The client answers an oversize direct message itself; for the others nobody would.
        if (clientNonce && type !== 'dm-send' && frameText(frame) === null) {
          this.pending.onRejected(clientNonce, 'too-long');
        } else this.send(frame);
      },
      communityId,
      nonce,
    );
  }

  /** Sends a failed text again. Unless the server refused it, it may be stored, and so keeps its nonce. */
  retry(key: string, nonce: string): void {
    const row = this.pending.takeFailed(key, nonce);
    if (!row) return;
    const mayBeStored = row.failed === 'timeout' || row.failed === 'outbox-dropped';
    const { body, extra, communityId } = row;
    this.sendMessage(key, body, extra, communityId, mayBeStored ? nonce : undefined);
  }

  /** While the deletion waits for the connection, the message is shown as being deleted. */
  removeMessage(key: string, frame: Removal): void {
    if (this.send(frame)) return;
    this.windows.change(key, frame.messageId, (m) => ({ ...m, leaving: true }));
  }

  enter(key: string, names: Names, isReadingUp = () => false): void {
    this.active = key;
    this.isReadingUp = isReadingUp;
    this.seen = null;
    this.last = { key, names };
    this.options.onEnter?.(names);
  }

  leave(key: string): void {
    if (key !== this.active) return;
    this.active = null;
    this.seen = null;
  }

  /**
   * Called with the last message listed in the conversation on screen while the person sees it, else with null. What is
   * on screen counts as read only by this.
   */
  see(key: string, messageId: string | null): void {
    if (key !== this.active) return;
    this.seen = messageId;
    this.readWhatIsSeen();
  }

  get lastActive(): Names | null {
    return this.last?.names ?? null;
  }

  // --- Frames from the server

  onAuthOk(features: { readonly chatSendNonce?: unknown; readonly jumpToMessage?: unknown }): void {
    this.pending.onAuthOk(features.chatSendNonce === true);
    this.counts.onConnected();
    this.deleted.clear();
    this.windows.onConnected(features.jumpToMessage === true);
    this.isBack = this.isCounted;
    const { last } = this;
    if (last && this.windows.at(last.key).place !== 'past') this.windows.askNewest(last.key, last.names);
  }

  /** Forgets the conversations that are not kept: others have taken them away, or another device has left them. */
  lose(isKept: (key: string) => boolean): void {
    const { endUploads, onUnsentGone } = this.options;
    const kind = this.family.prefix;
    const start = refOf({ kind, id: '' });
    const isGone = (ref: string) => ref.startsWith(start) && !isKept(ref.slice(start.length));
    const wasGoingUp = endUploads?.(isGone);
    if (wasGoingUp || this.pending.isSendingTo((key) => !isKept(key))) onUnsentGone?.();
    this.pending.prune(isKept, this.family.whenGone);
    this.forgetAllBut(isKept);
  }

  private forgetAllBut(isKept: (key: string) => boolean): void {
    const { windows, counts, newest, pins, landings, typing, reads, readTimes, belated } = this;
    for (const map of [windows, counts, newest.known, pins, landings, typing, reads, readTimes, belated]) {
      map.keep(isKept);
    }
    if (this.last && !isKept(this.last.key)) this.last = null;
  }

  /** Drops the messages that are older than the conversation keeps them. */
  expire(key: string, before: number): void {
    const pins = pruneBefore(this.pins.get(key) ?? [], before);
    if (pins) this.pins.set(key, pins);
    const { now, hasMore } = this.windows.at(key);
    const left = pruneBefore(now, before);
    if (left) this.windows.set(key, left, hasMore && false);
  }

  /** Takes the server's counts in place of ours; the conversation being looked at has none. */
  recount(counts: readonly ServerCount[]): void {
    const { unread, mentions } = this.counts;
    const before = { unread: unread.snapshot, mentions: mentions.snapshot };
    const unclear = new Map(this.counts.recount(counts, (key) => this.isInView(key)));
    if (this.isBack) {
      for (const count of counts) {
        const names = this.family.addressOf(count.id, count.communityId).names;
        if (!unread.get(count.id)) {
          if (before.unread.get(count.id)) this.options.onAllRead(names);
        } else if (this.isChanged(count, before.mentions.get(count.id))) unclear.set(count.id, names);
      }
    }
    this.isBack = false;
    this.isCounted = true;
    this.deletedUnread.clear();
    for (const [key, names] of unclear) this.windows.askNewest(key, names);
  }

  /** Whether the conversation's notification may have to change after a break of the connection. */
  private isChanged({ id, lastActivityTs, mentionUnread = 0 }: ServerCount, mentions = 0): boolean {
    if (!this.options.hearsOfMissed?.()) return false;
    const lastTs = this.newest.lastTsOf(id);
    // The counts of channels come without a time.
    if (lastActivityTs === undefined) {
      if (mentionUnread > mentions) this.belated.onMissed(id, 0);
    } else if (lastActivityTs > lastTs) this.belated.onMissed(id, lastTs);
    return this.belated.isAwaited(id) || (lastActivityTs !== undefined && lastActivityTs < lastTs);
  }

  /** Takes the server's list of conversations. */
  onList(summaries: readonly ConversationSummary[]): void {
    this.recount(summaries);
    this.newest.onList(summaries);
  }

  onMessage(key: string, names: Names, message: ChatMessage): void {
    const { isParked } = this.windows.at(key);
    this.pending.onEcho(key, message, isParked);
    if (!this.windows.add(key, names, message, this.newest.lastTsOf(key))) return;
    if (key !== this.last?.key) this.windows.shorten(key);
    const isCounted = this.newest.isListed(key, message) && this.counts.unread.get(key);
    this.newest.onMessage(key, message);
    const own = message.fromUserId === this.options.selfId();
    // The person has to see what they just wrote: the thread returns to the present.
    if (own && isParked) this.windows.returnToPresent(key, names);
    if (own) return;
    const inView = this.isInView(key);
    const mention = this.countsAsMention(message);
    // Even in view: the person may leave before it is drawn. Once they see it, `see` marks it as read.
    if (!isCounted) this.counts.add(key, mention);
    if (inView) this.readWhatIsSeen();
    if (this.isOfBlocked(message) || (inView && !this.options.family.alertsInView)) return;
    this.belated.onAlert(key, mention);
    this.options.onAlert(message, key, mention);
  }

  /** Takes in a page of history; true if it was merged into the window. */
  onHistory(key: string, frame: HistoryFrame): boolean {
    // Even if the page isn't taken, a text that stands on it has arrived, also if it was deleted since.
    this.pending.beforeHistory(key, frame.messages, this.options.selfId());
    for (const { id } of frame.messages) if (this.deleted.has(id)) this.pending.onDeleted(id);
    const page = { ...frame, messages: withoutMessages(frame.messages, this.deleted) ?? frame.messages };
    const { before, aroundId, messages } = page;
    const isNewest = before === undefined && aroundId === undefined;
    const newest = newestOf(messages);
    const readBackTo = this.windows.readBackBy(key, page);
    const isReadingUp = key === this.active && this.isReadingUp();
    const merged = this.windows.takePage(key, page, isReadingUp);
    if (merged) {
      if (merged.gone.length > 0) this.forget(key, new Set(merged.gone.map((m) => m.id)));
      if (before === undefined && page.reads) {
        this.reads.set(key, new Map(page.reads.map((r) => [r.userId, r.upToTs])));
      }
    }
    // A text that stands further up than the thread is loaded needs no row either.
    const shown = this.windows.at(key);
    this.pending.onHistory(key, shown.now, shown.newest?.ts);
    if (isNewest) {
      // Before `onReadBackTo` lowers the count to what is left unread, or a deleted message would be subtracted twice.
      this.deletedUnread.onNewestPage(key, page);
      this.newest.onPage(key, newest);
    }
    if (readBackTo !== undefined) this.onReadBackTo(key, readBackTo, page);
    // The next three steps go by the settled counts: what was read must neither notify nor count as a mention.
    for (const { id } of merged?.gone ?? []) this.belated.onDeleted(key, id, merged?.messages ?? []);
    if (isNewest) this.belated.onNewestPage(key, messages);
    if (merged) this.deletedUnread.onPage(key);
    if (merged && key === this.active) this.readWhatIsSeen();
    return merged !== null;
  }

  /** Called when the history was read from the present back to `ts`, where this page begins. */
  private onReadBackTo(key: string, ts: number, page: HistoryFrame): void {
    this.pending.onReadBackTo(key, ts);
    const readUpTo = this.counts.settleMark(key);
    if (readUpTo !== undefined && ts <= readUpTo) {
      // While the window shows the past, only the newest page tells what is unread.
      const newestPage = page.before === undefined ? page.messages : undefined;
      const newer = this.windows.at(key).loadedSince(readUpTo) ?? newestPage;
      if (newer) this.deletedUnread.countFrom(key, readUpTo, newer);
    }
    this.windows.readOn(key, page, this.pending.searchedSince(key), key === this.active);
  }

  private isOfBlocked({ fromUserId }: ChatMessage): boolean {
    return this.options.isBlocked?.(fromUserId) ?? false;
  }

  private countsAsMention(message: ChatMessage): boolean {
    return !this.isOfBlocked(message) && isMentionOf(message, this.options.selfId() ?? undefined);
  }

  onTyping(key: string, typist: string, isTyping: boolean): void {
    const timer = `${key}:${typist}`;
    const set = (next: boolean) => {
      if ((this.typing.get(key)?.get(typist) ?? false) !== next) this.typing.setIn(key, typist, next);
    };
    set(isTyping);
    if (isTyping) this.typingTimers.start(timer, TYPING_AUTOCLEAR_MS, () => set(false));
    else this.typingTimers.stop(timer);
  }

  /** `countKey`: the conversation whose mention count the frame corrects. */
  onEdited(key: string | undefined, edit: EditedFrame, countKey = key): void {
    if (edit.mentionUnread !== undefined && countKey !== undefined) {
      this.counts.setMentions(countKey, edit.mentionUnread);
    }
    this.newest.onEdited(key, edit, key !== undefined && this.windows.at(key).isOlder(edit.messageId));
    for (const place of key === undefined ? this.pins.keys() : [key]) {
      const pins = this.pins.get(place) ?? [];
      const at = pins.findIndex(({ id }) => id === edit.messageId);
      if (at >= 0) this.pins.set(place, pins.with(at, applyEditedFrame(pins[at]!, edit)));
    }
    if (key === undefined) return;
    const edited = this.windows.change(key, edit.messageId, (m) => applyEditedFrame(m, edit));
    if (!edited || this.isOfBlocked(edited)) return;
    if (!editPingsMe(edit, edited.fromUserId, this.options.selfId() ?? undefined)) {
      this.belated.onEdited(key, edited);
    } else if (!this.isInView(key)) this.options.onAlert(edited, key, true);
  }

  /** `authorId`: who wrote the message, where the frame says so. */
  onDeleted(key: string | undefined, messageId: string, authorId?: string): void {
    this.deleted.add(messageId);
    const isOwn = authorId === this.options.selfId();
    const isOlder = key !== undefined && this.windows.at(key).isOlder(messageId);
    const places = key === undefined ? new Set([...this.windows.keys(), ...this.pins.keys()]) : [key];
    for (const place of places) {
      if (!isOwn) this.deletedUnread.onDeleted(place, messageId);
      this.forget(place, new Set([messageId]));
    }
    if (key === undefined) this.options.onMessageGone?.(messageId);
    else this.belated.onDeleted(key, messageId, this.windows.at(key).now);
    const { newest: next, place } = this.windows.at(key ?? '');
    // Before the newest page has come, others may be missing between the two.
    const isNext = next && (place === 'present' || this.windows.cameLive(next));
    this.newest.onDeleted(key, messageId, isNext ? next : undefined, isOlder, authorId);
  }

  onReaction(key: string | undefined, reaction: ReactionFrame): void {
    if (key !== undefined) this.windows.change(key, reaction.messageId, (m) => applyReaction(m, reaction));
  }

  /** Marks the person's messages up to this time as delivered to the friend's devices. */
  onDelivered(key: string, upToTs: number): void {
    const me = this.options.selfId();
    const { now } = this.windows.at(key);
    const isDelivered = (m: ChatMessage) =>
      m.fromUserId === me && m.deliveredAt === undefined && m.ts <= upToTs;
    if (!me || !now.some(isDelivered)) return;
    this.windows.set(
      key,
      now.map((m) => (isDelivered(m) ? { ...m, deliveredAt: upToTs } : m)),
    );
  }

  onPinned(key: string, pin: PinnedFrame): void {
    const { messageId, pinned } = pin;
    const { now } = this.windows.at(key);
    const window = applyPinnedDelta(now, messageId, pinned, pin.pinnedAt, pin.userId);
    if (window) this.windows.set(key, window);
    const pins = this.pins.get(key);
    const loaded = window?.find((m) => m.id === messageId);
    if (pins) this.pins.set(key, applyPinsListDelta(pins, messageId, pinned, loaded));
  }

  /** Takes a read receipt; an older one never moves the mark back. */
  onReceipt(key: string, userId: string, upToTs: number, readAt?: number): void {
    if (upToTs > (this.reads.get(key)?.get(userId) ?? 0)) this.setRead(key, userId, upToTs, readAt);
  }

  setRead(key: string, userId: string, upToTs: number, readAt?: number): void {
    this.reads.setIn(key, userId, upToTs);
    if (readAt === undefined) this.readTimes.delete(key);
    else this.readTimes.set(key, readAt);
  }

  /** The state of all conversations by id, for the synchroniser's api. */
  readonly lists = () => ({
    unread: this.counts.unread.snapshot,
    mentionUnread: this.counts.mentions.snapshot,
    /** The last message, as a list of conversations shows it; null where no text may be shown. */
    newest: this.newest.known.snapshot,
    /** Texts that the server has not stored yet. */
    unsent: this.pending.rows,
  });

  /** The synchroniser's part in the client's outbox; the hub calls it. */
  readonly outbox = {
    restoreOutbox: (entries: readonly OutboxEntry[]) => {
      this.pending.restore(entries);
      for (const { msg } of entries) if (msg.type === `${this.family.prefix}-read`) this.restoreMark(msg);
    },
    outboxDropped: (entries: readonly OutboxEntry[]) => this.pending.dropped(entries),
  };

  reset(): void {
    this.typingTimers.stopAll();
    this.forgetAllBut(() => false);
    this.pending.reset();
    this.newest.reset();
    this.deletedUnread.clear();
    this.isCounted = false;
    this.isBack = false;
    this.active = null;
    this.seen = null;
    this.last = null;
  }

  dispose(): void {
    this.typingTimers.stopAll();
    this.pending.stopSweep();
  }

  /** Takes a read mark from before the app ended. The server's first counts were made without it. */
  private restoreMark({ type: _, secret, upToTs, ...rest }: Frame): void {
    const names = rest as Names;
    const key = names.channelId ?? names.groupId ?? names.withUserId;
    if (secret || key === undefined || !this.counts.noteRead(key, names, Number(upToTs))) return;
    if (this.counts.unread.get(key)) this.windows.askNewest(key, names);
  }

  /** Whether a message that comes now is seen at once. */
  private isInView(key: string): boolean {
    return key === this.active && this.seen !== null && this.windows.at(key).place === 'present';
  }

  private readWhatIsSeen(): void {
    const { active, last, seen } = this;
    if (active === null || !last) return;
    const { place, newest } = this.windows.at(active);
    if (place !== 'present') return;
    if (newest && newest.id !== seen) return;
    this.counts.markRead(active);
    if (newest) this.counts.sendRead(active, last.names, newest.ts);
  }

  /** Removes these messages wherever they show: from the window, the pins, quotes and pending rows. */
  private forget(key: string, gone: ReadonlySet<string>): void {
    for (const id of gone) this.pending.onDeleted(id);
    const left = withoutMessages(this.windows.at(key).now, gone);
    if (left) this.windows.set(key, left);
    const pins = withoutMessages(this.pins.get(key) ?? [], gone);
    if (pins) this.pins.set(key, pins);
  }
}

/** Null when nothing changes. A reply to a message that goes only keeps the mark that it was deleted. */
function withoutMessages(
  messages: readonly ChatMessage[],
  gone: ReadonlySet<string>,
): readonly ChatMessage[] | null {
  const isQuoted = ({ replyTo }: ChatMessage) => !!replyTo && !replyTo.deleted && gone.has(replyTo.id);
  if (!messages.some((m) => gone.has(m.id) || isQuoted(m))) return null;
  return messages
    .filter((m) => !gone.has(m.id))
    .map((m) => (isQuoted(m) ? { ...m, replyTo: { id: m.replyTo!.id, deleted: true } } : m));
}

const pruneBefore = (messages: readonly ChatMessage[], cutoffTs: number): readonly ChatMessage[] | null =>
  withoutMessages(messages, new Set(messages.filter((m) => m.ts < cutoffTs).map((m) => m.id)));
