// What is loaded of each conversation's history, and the pages that are asked for to load more of it.
import type { Clock } from '../../platform/clock';
import { LiveLists, LiveMap } from '../../state/live';
import type { Signal } from '../../state/signal';
import {
  gapCut,
  type MergedHistory,
  mergeHistoryPage,
  pageReachesBackTo,
  pushResyncCut,
} from '../../vocabulary/chat/history';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import { pageRequestBlocks, requestStillPending, WAITER_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import type { HistoryFrame } from './frames';

/** The fields by which frames name a conversation. */
export type Names = Readonly<Record<string, string>>;

interface Asked<T> {
  readonly value: T;
  readonly at: number;
}

interface HistoryWindowsOptions {
  readonly signal: Signal;
  readonly clock: Clock;
  /** `page` says which; the newest one without it. True when it was asked for at once. */
  readonly ask: (names: Names, page: object) => boolean;
}

/** So many messages stay loaded of a conversation that nobody has open. */
const KEPT = 300;

export class HistoryWindows {
  readonly messages: LiveLists<string, ChatMessage>;
  readonly hasMore: LiveMap<string, boolean>;
  /** Set while the window is parked on older history. */
  readonly hasMoreNewer: LiveMap<string, boolean>;
  /** The message that was last asked for, where the server no longer has it. */
  readonly notFound: LiveMap<string, string>;

  private readonly olderAsks = new Map<string, Asked<number>>();
  private readonly jumpAsks = new Map<string, Asked<string>>();
  /** Parked windows that are to return to the present. */
  private readonly returning = new Set<string>();
  /** Where the history is being read further back by itself: the time that the next page lies before. */
  private readonly readingBack = new Map<string, number>();
  /** Windows from before the last break: what they hold may have been taken back since. */
  private readonly unproven = new Set<string>();
  /** The messages that came live since then. */
  private readonly news = new Set<string>();
  /** The newest of them, which nobody has asked about yet. */
  private latestNews: string[] = [];
  /** Windows that hold all that was written up to now: the newest page came, and since then each message. */
  private readonly complete = new Set<string>();
  private readonly cuts = new Map<string, readonly number[]>();
  private readonly names = new Map<string, Names>();

  /** The server finds the place of a message in the past. */
  canJump = false;

  constructor(private readonly options: HistoryWindowsOptions) {
    this.messages = new LiveLists(options.signal);
    this.hasMore = new LiveMap(options.signal);
    this.hasMoreNewer = new LiveMap(options.signal);
    this.notFound = new LiveMap(options.signal);
  }

  // --- What is asked for

  /** Asks for the newest page, and leaves a parked window where it is. */
  askNewest(key: string, names: Names): boolean {
    return this.ask(key, names, {});
  }

  /** Asks for the newest page, by which a parked window returns to the present. */
  request(key: string, names: Names): boolean {
    this.returning.add(key);
    return this.askNewest(key, names);
  }

  returnToPresent(key: string, names: Names): void {
    this.cancelJump(key);
    this.request(key, names);
  }

  loadOlder(key: string, names: Names): void {
    const now = this.options.clock.now();
    const oldest = this.messages.now(key)?.[0];
    if (!oldest || !this.hasMore.get(key) || pageRequestBlocks(this.olderAsks.get(key), now)) return;
    this.olderAsks.set(key, { value: oldest.ts, at: now });
    this.ask(key, names, { before: oldest.ts, beforeId: oldest.id });
  }

  jump(key: string, names: Names, messageId: string): void {
    this.notFound.delete(key);
    this.jumpAsks.set(key, { value: messageId, at: this.options.clock.now() });
    this.returning.delete(key);
    this.ask(key, names, { aroundId: messageId });
  }

  cancelJump(key: string): void {
    this.jumpAsks.delete(key);
  }

  /** The server has begun or ceased to find such places. A thread that looks at the past returns by itself then. */
  allowJumps(canJump: boolean): void {
    if (canJump === this.canJump) return;
    this.canJump = canJump;
    this.options.signal.changed();
    if (canJump) return;
    this.jumpAsks.clear();
    for (const [key, isParked] of [...this.hasMoreNewer.entries()]) {
      const names = this.names.get(key);
      if (isParked && names) this.request(key, names);
    }
  }

  // --- What is known of a window

  isParked(key: string): boolean {
    return this.hasMoreNewer.get(key) === true;
  }

  /** Parked, and not on its way back. */
  isLeftInThePast(key: string): boolean {
    return this.isParked(key) && !this.returning.has(key);
  }

  /** Nothing newer is missing: who sees the end of the window has seen what there is. */
  reachesPresent(key: string): boolean {
    return this.complete.has(key) && !this.isParked(key);
  }

  /** Whether the message came live since the connection was made. */
  readonly isNews = (message: ChatMessage): boolean => this.allNews().has(message.id);

  private allNews(): Set<string> {
    for (const id of this.latestNews) this.news.add(id);
    this.latestNews = [];
    return this.news;
  }

  /** The message is loaded, and there are newer ones. */
  isOlder(key: string, messageId: string): boolean {
    const window = this.messages.now(key) ?? [];
    const at = window.findLastIndex((m) => m.id === messageId);
    return at >= 0 && (this.isParked(key) || at < window.length - 1);
  }

  /** The window, if nothing is missing of what was written after that time. */
  loadedSince(key: string, ts: number): readonly ChatMessage[] | undefined {
    const window = this.messages.now(key);
    const isWhole = this.hasMore.get(key) === false || (window?.[0]?.ts ?? ts + 1) <= ts;
    return isWhole && !this.isParked(key) ? window : undefined;
  }

  /** The newest message, unless the window lies in the past. */
  newest(key: string): ChatMessage | undefined {
    return this.isParked(key) ? undefined : this.messages.now(key)?.at(-1);
  }

  // --- What happens

  /** A new connection: nothing says what has happened to the messages that are loaded. */
  onConnected(canJump: boolean): void {
    this.markResync();
    this.canJump = canJump;
    if (!canJump) {
      this.hasMoreNewer.clear();
      this.jumpAsks.clear();
    }
    const unanswered = [...this.olderAsks.keys()];
    this.olderAsks.clear();
    this.readingBack.clear();
    this.allNews().clear();
    this.complete.clear();
    for (const key of this.messages.keys()) this.unproven.add(key);
    // Whoever stands at the end of what is loaded still waits for more.
    for (const key of unanswered) {
      const names = this.names.get(key);
      if (names) this.loadOlder(key, names);
    }
  }

  /** Notes where the windows end, so that the next page can tell a hole in the history. */
  markResync(): void {
    for (const key of [...this.messages.keys()]) {
      const window = this.messages.now(key) ?? [];
      const newest = window.at(-1);
      if (!newest) continue;
      const { cuts, dropUpTo } = pushResyncCut(this.cuts.get(key) ?? [], newest.ts);
      this.cuts.set(key, cuts);
      if (dropUpTo === undefined || window[0]!.ts > dropUpTo) continue;
      const left = window.filter((m) => m.ts > dropUpTo);
      this.messages.setAll(key, left);
      this.hasMore.set(key, true);
    }
  }

  /** False when the message is there already. `lastTs`: the newest that is known of the conversation. */
  add(key: string, names: Names, message: ChatMessage, lastTs: number): boolean {
    const window = this.messages.now(key) ?? [];
    const place = placeIn(window, message);
    if (place === null) return false;
    this.latestNews.push(message.id);
    if (this.isParked(key)) return true;
    // The answer to a text that was sent again may be a message from long ago: it stands in the history.
    if (place === 0 && message.ts < lastTs) this.askNewest(key, names);
    else if (place === window.length) this.messages.append(key, message);
    else this.messages.setAll(key, window.toSpliced(place, 0, message));
    return true;
  }

  /** Lets go of the beginning of a window that nobody has open, once live messages have made it long. */
  shorten(key: string): void {
    const window = this.messages.now(key) ?? [];
    // A page that is on its way continues the window where it begins now.
    if (window.length < 2 * KEPT || this.olderAsks.has(key) || this.readingBack.has(key)) return;
    const news = this.allNews();
    for (const { id } of window.slice(0, -KEPT)) news.delete(id);
    this.messages.setAll(key, window.slice(-KEPT));
    this.hasMore.set(key, true);
  }

  /** Puts a changed message in its place; gives it back when it is loaded. */
  change(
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

  /**
   * Null for a page that nobody waits for, as it would tear a hole that nothing closes, and for one that would take the
   * messages away before somebody who is reading further up in them.
   */
  takePage(key: string, page: HistoryFrame, isReadingUp = false): MergedHistory<ChatMessage> | null {
    if (!this.isAwaited(key, page) || (isReadingUp && this.parkBeforeGap(key, page))) return null;
    const { before, aroundId } = page;
    if (aroundId !== undefined && !page.messages.some(({ id }) => id === aroundId)) {
      this.jumpAsks.delete(key);
      this.notFound.set(key, aroundId);
      const names = this.names.get(key);
      if (names && !this.complete.has(key)) this.askNewest(key, names);
      return null;
    }
    const merged = mergeHistoryPage(
      {
        messages: this.messages.now(key),
        hasMore: this.hasMore.get(key),
        hasMoreNewer: this.hasMoreNewer.get(key),
        cuts: this.cuts.get(key),
        isNews: this.isNews,
      },
      page,
    );
    if (aroundId !== undefined) this.jumpAsks.delete(key);
    else if (before === undefined) this.returning.delete(key);
    if (before === undefined) {
      this.cuts.delete(key);
      this.complete.add(key);
    }
    // An older page that is still to come fits only where it was asked for.
    const awaited = this.olderAsks.get(key)?.value;
    if (awaited === before || merged.messages[0]?.ts !== awaited) this.olderAsks.delete(key);
    this.messages.setAll(key, merged.messages);
    this.hasMore.set(key, merged.hasMore);
    this.hasMoreNewer.set(key, merged.hasMoreNewer);
    return merged;
  }

  /** Leaves the window in the past when more was written during a break than the newest page holds. */
  private parkBeforeGap(key: string, page: HistoryFrame): boolean {
    const isReturning = this.returning.has(key) || this.isParked(key);
    if (!this.canJump || isReturning || page.aroundId !== undefined) return false;
    const window = this.messages.now(key) ?? [];
    const cut = gapCut(window, page, this.cuts.get(key) ?? []);
    if (cut === undefined) return false;
    const read = window.filter((m) => m.ts <= cut);
    this.messages.setAll(key, read);
    this.hasMoreNewer.set(key, true);
    return true;
  }

  /** How far back the history has been read from the present by this page; undefined when it says nothing of that. */
  readBackBy(key: string, page: HistoryFrame): number | undefined {
    const isNext = page.aroundId === undefined && page.before === this.readingBack.get(key);
    const isNewest = page.aroundId === undefined && page.before === undefined;
    return isNewest || isNext ? pageReachesBackTo(page) : undefined;
  }

  /**
   * Asks for the page before this one as long as somebody has to know what lies there: up to that time, or, with
   * `provesAll`, until all is compared that is loaded from before the last break.
   */
  readOn(key: string, page: HistoryFrame, upTo: number, provesAll: boolean): void {
    const from = pageReachesBackTo(page);
    const start = this.isParked(key) ? undefined : this.messages.now(key)?.[0]?.ts;
    if (start === undefined || from <= start) this.unproven.delete(key);
    const until = provesAll && this.unproven.has(key) ? Math.min(upTo, start!) : upTo;
    const oldest = page.messages.find((m) => m.ts === from);
    const names = this.names.get(key);
    const isFurther = from < (page.before ?? Number.POSITIVE_INFINITY);
    if (!oldest || !names || from <= until || !isFurther) {
      this.readingBack.delete(key);
      return;
    }
    this.readingBack.set(key, from);
    this.ask(key, names, { before: from, beforeId: oldest.id });
  }

  keep(isKept: (key: string) => boolean): void {
    for (const map of [this.messages, this.hasMore, this.hasMoreNewer, this.notFound]) map.keep(isKept);
    const { olderAsks, jumpAsks, cuts, returning, readingBack, unproven, complete, names } = this;
    for (const held of [olderAsks, jumpAsks, cuts, returning, readingBack, unproven, complete, names]) {
      for (const key of held.keys()) if (!isKept(key)) held.delete(key);
    }
  }

  private isAwaited(key: string, { before, aroundId }: HistoryFrame): boolean {
    if (aroundId !== undefined) {
      const jump = this.jumpAsks.get(key);
      const isOpen = requestStillPending(jump?.at, this.options.clock.now(), WAITER_TIMEOUT_MS);
      return jump?.value === aroundId && isOpen;
    }
    if (before === undefined) return !this.isLeftInThePast(key);
    if (this.olderAsks.get(key)?.value === before) return true;
    // A jump may have put another window in the place of the one that the page would continue.
    const start = this.messages.now(key)?.[0]?.ts ?? before;
    return this.readingBack.get(key) === before && !this.isParked(key) && start <= before;
  }

  private ask(key: string, names: Names, page: object): boolean {
    this.names.set(key, names);
    return this.options.ask(names, page);
  }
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
