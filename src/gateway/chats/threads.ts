// The one engine under direct messages, groups and channels: loaded windows, paging, jumps into the
// past, counters, pins, typing and sends. What differs between the three comes in as a family.
import type { Clock } from '../../platform/clock';
import { LiveLists, LiveMap, LiveMaps } from '../../state/live';
import { Signal } from '../../state/signal';
import {
  applyEditedFrame,
  applyPinnedDelta,
  applyPinsListDelta,
  badgesAfterRead,
  clampMentionUnread,
  editPingsMe,
  isMentionOf,
  lowerCount,
  sentReadsToKeep,
} from '../../vocabulary/chat/conversationState';
import { mergeHistoryPage, pushResyncCut } from '../../vocabulary/chat/history';
import { applyReaction, type ChatMessage } from '../../vocabulary/chat/messages';
import type { PendingSend, SendFrameType } from '../../vocabulary/chat/pendingRows';
import {
  pageRequestBlocks,
  requestStillPending,
  TYPING_AUTOCLEAR_MS,
  WAITER_TIMEOUT_MS,
} from '../../vocabulary/chat/timing';
import { pruneWhere, withKey } from '../../vocabulary/maps';
import type { Frame, OutboxEntry, SendFrame } from '../contracts';
import { KeyedTimers } from '../line/keyedTimers';
import { frameText } from '../line/outbox';
import type { EditedFrame, HistoryFrame, PinnedFrame, ReactionFrame } from './frames';
import { PendingSends } from './pendingSends';

/** The fields by which frames name a conversation. */
export type Names = Readonly<Record<string, string>>;

interface ThreadFamily {
  readonly prefix: 'dm' | 'group' | 'channel';
  /** Direct messages alert even while they are looked at; whoever is told decides. */
  readonly alertsInView: boolean;
  /** The names of the conversation that a row stands in. */
  readonly namesOf: (row: PendingSend) => Names;
  /** A read mark for each member, where direct messages keep one cursor of the other side. */
  readonly readMarks: boolean;
}

export interface ThreadsOptions {
  readonly family: ThreadFamily;
  readonly clock: Clock;
  readonly send: SendFrame;
  readonly selfId: () => string | null;
  readonly isLive: () => boolean;
  /** Absent: whatever is open counts as looked at. */
  readonly isFocused?: (() => boolean) | undefined;
  readonly isBlocked?: (userId: string) => boolean;
  readonly onAlert: (message: ChatMessage, conversation: string, isMention: boolean) => void;
}

interface Asked<T> {
  readonly value: T;
  readonly at: number;
}

export class Threads {
  readonly signal = new Signal();
  readonly messages = new LiveLists<string, ChatMessage>(this.signal);
  readonly unread = new LiveMap<string, number>(this.signal);
  readonly mentionUnread = new LiveMap<string, number>(this.signal);
  readonly pins = new LiveMap<string, readonly ChatMessage[]>(this.signal);
  readonly hasMore = new LiveMap<string, boolean>(this.signal);
  /** Set while the window is parked on older history. */
  readonly hasMoreNewer = new LiveMap<string, boolean>(this.signal);
  readonly jumpTarget = new LiveMap<string, string>(this.signal);
  /** Conversation to who types there. */
  readonly typing = new LiveMaps<string, string, boolean>(this.signal);
  /** Conversation to how far each member has read. */
  readonly reads = new LiveMaps<string, string, number>(this.signal);
  readonly pending: PendingSends;

  /** The conversation on screen, and the last that was. */
  active: string | null = null;
  private last: { readonly key: string; readonly names: Names } | null = null;

  private readonly olderAsks = new Map<string, Asked<number>>();
  private readonly jumpAsks = new Map<string, Asked<string>>();
  private sentReads: ReadonlyMap<string, number> = new Map();
  private readonly typingTimers: KeyedTimers;
  private cuts = new Map<string, readonly number[]>();

  constructor(private readonly options: ThreadsOptions) {
    const { clock, family, isLive } = options;
    this.typingTimers = new KeyedTimers(clock);
    const type: SendFrameType = `${family.prefix}-send`;
    this.pending = new PendingSends({ type, clock, isLive, signal: this.signal });
  }

  // --- What the screens ask for

  sendMessage(
    key: string,
    names: Names,
    body: string,
    extra?: Readonly<Record<string, unknown>>,
    communityId?: string,
  ): void {
    this.pending.enqueue(
      key,
      body,
      extra,
      (clientNonce) => {
        const type = `${this.options.family.prefix}-send`;
        const frame = { type, ...names, body, ...extra, ...(clientNonce ? { clientNonce } : {}) };
        // The client answers an oversize direct message itself; for the others nobody would.
        if (clientNonce && type !== 'dm-send' && frameText(frame) === null) {
          this.pending.onRejected(clientNonce, 'too-long');
        } else this.options.send(frame);
      },
      communityId,
    );
  }

  requestHistory(names: Names): void {
    this.ask(names, {});
  }

  loadOlder(key: string, names: Names): void {
    const now = this.options.clock.now();
    const oldest = this.messages.now(key)?.[0];
    if (!oldest || !this.hasMore.get(key) || pageRequestBlocks(this.olderAsks.get(key), now)) return;
    this.olderAsks.set(key, { value: oldest.ts, at: now });
    this.ask(names, { before: oldest.ts, beforeId: oldest.id });
  }

  jump(key: string, names: Names, messageId: string): void {
    this.jumpAsks.set(key, { value: messageId, at: this.options.clock.now() });
    this.ask(names, { aroundId: messageId });
  }

  returnToPresent(key: string, names: Names): void {
    this.cancelJump(key);
    this.ask(names, {});
  }

  cancelJump(key: string): void {
    this.jumpAsks.delete(key);
  }

  /** Clears the badges; the server hears of it by `sendRead`. */
  markRead(key: string): void {
    if (this.unread.get(key)) this.unread.set(key, 0);
    if (this.mentionUnread.get(key)) this.mentionUnread.set(key, 0);
  }

  sendRead(key: string, names: Names, upToTs: number): void {
    if (upToTs <= (this.sentReads.get(key) ?? 0)) return;
    this.sentReads = withKey(this.sentReads, key, upToTs);
    this.options.send({ type: `${this.options.family.prefix}-read`, ...names, upToTs });
  }

  setActive(key: string | null, names: Names = {}): void {
    this.active = key;
    if (key !== null) this.last = { key, names };
  }

  get lastActive(): Names | null {
    return this.last?.names ?? null;
  }

  // --- What the server says

  onAuthOk(features: { readonly chatSendNonce?: unknown; readonly jumpToMessage?: unknown }): void {
    this.pending.onAuthOk(features.chatSendNonce === true);
    this.markResync();
    if (features.jumpToMessage !== true) {
      this.hasMoreNewer.clear();
      this.jumpAsks.clear();
    }
    this.olderAsks.clear();
    if (this.last) this.ask(this.last.names, {});
    // A message whose echo was lost with the line stands in the history, wherever one is by now.
    for (const row of this.pending.unsettled) {
      if (row.toUserId !== this.last?.key) this.ask(this.options.family.namesOf(row), {});
    }
  }

  /** Notes where the windows end, so that the next page can tell a hole in the history. */
  markResync(): void {
    this.cuts = pushResyncCut(this.cuts, this.messages.entries());
  }

  /** Forgets the conversations that are gone; `rows` says whether their unsent messages go too. */
  keep(isKept: (key: string) => boolean, { rows, reads }: { rows: boolean; reads: boolean }): void {
    for (const map of [
      this.messages,
      this.unread,
      this.mentionUnread,
      this.pins,
      this.hasMore,
      this.hasMoreNewer,
      this.jumpTarget,
    ]) {
      map.keep(isKept);
    }
    if (this.options.family.readMarks) {
      this.typing.keep(isKept);
      this.reads.keep(isKept);
    }
    for (const asks of [this.olderAsks, this.jumpAsks, this.cuts]) {
      for (const key of asks.keys()) if (!isKept(key)) asks.delete(key);
    }
    if (reads) this.sentReads = pruneWhere(this.sentReads, (_ts, key) => !isKept(key));
    if (rows) this.pending.prune(isKept);
    if (this.last && !isKept(this.last.key)) this.last = null;
  }

  /** Drops the messages that have outlived the time the conversation keeps them. */
  expire(key: string, before: number): void {
    const pins = pruneBefore(this.pins.get(key) ?? [], before);
    if (pins) this.pins.set(key, pins);
    const window = pruneBefore(this.messages.now(key) ?? [], before);
    if (!window) return;
    this.messages.setAll(key, window);
    if (this.hasMore.get(key)) this.hasMore.set(key, false);
  }

  /** Takes the server's counts in place of ours; the conversation being looked at has none. */
  recount(
    counts: Iterable<{
      readonly id: string;
      readonly unread?: number | undefined;
      readonly mentionUnread?: number | undefined;
    }>,
  ): void {
    const unread = new Map<string, number>();
    const mentions = new Map<string, number>();
    for (const { id, unread: n = 0, mentionUnread: m = 0 } of counts) {
      if (id === this.active && this.focused()) continue;
      if (n > 0) unread.set(id, n);
      if (m > 0) mentions.set(id, m);
    }
    this.unread.replace(unread);
    this.mentionUnread.replace(clampMentionUnread(unread, mentions));
  }

  /** The next read mark for these is sent again, even for the same time. */
  forgetSentReads(keys: ReadonlySet<string> = new Set(this.sentReads.keys())): void {
    this.sentReads = sentReadsToKeep(this.sentReads, keys);
  }

  onMessage(key: string, names: Names, message: ChatMessage): void {
    const parked = this.isParked(key);
    this.pending.onEcho(key, message, parked);
    const window = this.messages.now(key) ?? [];
    const place = placeIn(window, message);
    if (place === null) return;
    const own = message.fromUserId === this.options.selfId();
    if (parked) {
      // What I just wrote must be seen: back to the present.
      if (own) this.returnToPresent(key, names);
    } else if (place === window.length) this.messages.append(key, message);
    else this.messages.setAll(key, window.toSpliced(place, 0, message));
    if (own) return;
    const inView = this.isInView(key);
    const blocked = this.options.isBlocked?.(message.fromUserId) ?? false;
    const mention = !blocked && isMentionOf(message, this.options.selfId() ?? undefined);
    if (!inView) {
      this.unread.set(key, (this.unread.get(key) ?? 0) + 1);
      if (mention) this.mentionUnread.set(key, (this.mentionUnread.get(key) ?? 0) + 1);
    }
    if (!blocked && (!inView || this.options.family.alertsInView))
      this.options.onAlert(message, key, mention);
  }

  /** Gives back whether the page was taken. */
  onHistory(key: string, page: HistoryFrame): boolean {
    const { before, aroundId, messages } = page;
    if (before !== undefined && this.olderAsks.get(key)?.value !== before) return false;
    const now = this.options.clock.now();
    const jump = this.jumpAsks.get(key);
    const answersJump =
      aroundId !== undefined &&
      jump?.value === aroundId &&
      requestStillPending(jump.at, now, WAITER_TIMEOUT_MS);
    if (answersJump) this.jumpAsks.delete(key);
    this.pending.beforeHistory(key, messages, this.options.selfId() ?? undefined);
    const merged = mergeHistoryPage(
      this.messages.now(key),
      answersJump ? page : { ...page, aroundId: undefined },
      this.hasMore.get(key),
      this.cuts.get(key),
      this.hasMoreNewer.get(key),
    );
    if (before === undefined) this.cuts.delete(key);
    // An older page that is still to come fits only where it was asked for.
    const awaited = this.olderAsks.get(key)?.value;
    if (before !== undefined || merged.messages[0]?.ts !== awaited) this.olderAsks.delete(key);
    this.messages.setAll(key, merged.messages);
    const newest = messages.length ? Math.max(...messages.map((m) => m.ts)) : undefined;
    const isPresent = before === undefined && aroundId === undefined;
    this.pending.onHistory(key, merged.messages, isPresent ? newest : undefined);
    this.hasMore.set(key, merged.hasMore);
    this.hasMoreNewer.set(key, merged.hasMoreNewer);
    if (before === undefined && page.reads) {
      this.reads.set(key, new Map(page.reads.map((r) => [r.userId, r.upToTs])));
    }
    return true;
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
      const most = this.unread.get(countKey) ?? 0;
      this.setCount(this.mentionUnread, countKey, Math.min(edit.mentionUnread, most));
    }
    if (key === undefined) return;
    const edited = this.change(key, edit.messageId, (m) => applyEditedFrame(m, edit));
    if (!edited || this.options.isBlocked?.(edited.fromUserId)) return;
    if (!editPingsMe(edit, edited.fromUserId, this.options.selfId() ?? undefined)) return;
    if (!this.isInView(key)) this.options.onAlert(edited, key, true);
  }

  onDeleted(key: string | undefined, messageId: string): void {
    this.pending.onDeleted(messageId);
    for (const [pinsKey, pins] of this.pins.entries()) {
      if (!pins.some((m) => m.id === messageId)) continue;
      this.pins.set(pinsKey, without(pins, messageId));
      break;
    }
    const window = key === undefined ? undefined : this.messages.now(key);
    if (key !== undefined && window?.some((m) => m.id === messageId)) {
      this.messages.setAll(key, without(window, messageId));
    }
  }

  onReaction(key: string | undefined, reaction: ReactionFrame): void {
    if (key !== undefined) this.change(key, reaction.messageId, (m) => applyReaction(m, reaction));
  }

  /** The other side's devices have what I sent up to this time. */
  onDelivered(key: string, upToTs: number): void {
    const me = this.options.selfId();
    const window = this.messages.now(key);
    const isNews = (m: ChatMessage) => m.fromUserId === me && m.deliveredAt === undefined && m.ts <= upToTs;
    if (!me || !window?.some(isNews)) return;
    this.messages.setAll(
      key,
      window.map((m) => (isNews(m) ? { ...m, deliveredAt: upToTs } : m)),
    );
  }

  onPinned(key: string, pin: PinnedFrame): void {
    const { messageId, pinned } = pin;
    const window = applyPinnedDelta(this.messages.now(key), messageId, pinned, pin.pinnedAt, pin.userId);
    if (window) this.messages.setAll(key, window);
    const pins = this.pins.get(key);
    const loaded = window?.find((m) => m.id === messageId);
    if (pins) this.pins.set(key, applyPinsListDelta(pins, messageId, pinned, loaded));
  }

  onReadElsewhere(key: string, frame: { readonly unread?: number; readonly mentionUnread?: number }): void {
    const left = badgesAfterRead(frame);
    this.lower(key, left.unread, left.mention);
  }

  /** Lowers the counts to these, never raises them; an absent one changes nothing. */
  lower(key: string, unread: number | undefined, mentions: number | undefined): void {
    this.unread.replace(lowerCount(this.unread.snapshot, key, unread));
    this.mentionUnread.replace(lowerCount(this.mentionUnread.snapshot, key, mentions));
    const most = this.unread.get(key) ?? 0;
    if ((this.mentionUnread.get(key) ?? 0) > most) this.setCount(this.mentionUnread, key, most);
  }

  onReceipt(key: string, userId: string, upToTs: number): void {
    if (upToTs > (this.reads.get(key)?.get(userId) ?? 0)) this.reads.setIn(key, userId, upToTs);
  }

  /** What the hub hands on of the client's outbox. */
  readonly outbox = {
    restoreOutbox: (entries: readonly OutboxEntry[]) => this.pending.restore(entries),
    outboxDropped: (entries: readonly OutboxEntry[]) => this.pending.dropped(entries),
  };

  reset(): void {
    this.typingTimers.stopAll();
    this.typing.clear();
    this.reads.clear();
    this.keep(() => false, { rows: true, reads: true });
    this.active = null;
    this.last = null;
  }

  dispose(): void {
    this.typingTimers.stopAll();
    this.pending.dispose();
  }

  private focused(): boolean {
    return this.options.isFocused?.() ?? true;
  }

  private isParked(key: string): boolean {
    return this.hasMoreNewer.get(key) === true;
  }

  private isInView(key: string): boolean {
    return key === this.active && this.focused() && !this.isParked(key);
  }

  private ask(names: Names, page: object): void {
    this.options.send({ type: `${this.options.family.prefix}-history-req`, ...names, ...page } as Frame);
  }

  /** Puts a changed message in its place; gives it back when it is loaded. */
  private change(
    key: string,
    messageId: string,
    change: (message: ChatMessage) => ChatMessage,
  ): ChatMessage | undefined {
    const window = this.messages.now(key);
    const at = window?.findLastIndex((m) => m.id === messageId) ?? -1;
    const before = window?.[at];
    if (!window || !before) return undefined;
    const after = change(before);
    if (after !== before) this.messages.setAll(key, window.with(at, after));
    return after;
  }

  private setCount(counts: LiveMap<string, number>, key: string, count: number): void {
    if (count > 0) counts.set(key, count);
    else counts.delete(key);
  }
}

/** Null when no message is older. A reply to one that goes keeps only the mark that it is gone. */
export function pruneBefore(messages: readonly ChatMessage[], cutoffTs: number): ChatMessage[] | null {
  const gone = new Set(messages.filter((m) => m.ts < cutoffTs).map((m) => m.id));
  if (gone.size === 0) return null;
  return messages
    .filter((m) => !gone.has(m.id))
    .map((m) =>
      m.replyTo && !m.replyTo.deleted && gone.has(m.replyTo.id)
        ? { ...m, replyTo: { id: m.replyTo.id, deleted: true } }
        : m,
    );
}

/** Where a message belongs in its window by time; null when it stands there already. */
function placeIn(window: readonly ChatMessage[], { id, ts }: ChatMessage): number | null {
  let place = window.length;
  for (let at = place - 1; at >= 0; at--) {
    const held = window[at]!;
    if (held.ts < ts) break;
    if (held.id === id) return null;
    if (held.ts > ts) place = at;
  }
  return place;
}

const without = (messages: readonly ChatMessage[], id: string) => messages.filter((m) => m.id !== id);
