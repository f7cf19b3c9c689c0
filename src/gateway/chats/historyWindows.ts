// What is loaded of each conversation's history, and the pages that are asked for to load more of it.
import type { Clock } from '../../platform/clock';
import type { Signal } from '../../state/signal';
import { GrowingList } from '../../vocabulary/chat/growingList';
import {
  gapCut,
  type MergedHistory,
  mergeHistoryPage,
  pageReachesBackTo,
  pushResyncCut,
} from '../../vocabulary/chat/history';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import { WAITER_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import type { HistoryFrame } from './frames';

/** The fields by which frames name a conversation. */
export type Names = Readonly<Record<string, string>>;

interface Asked<T> {
  readonly value: T;
  /** On the monotonic clock. */
  readonly at: number;
}

const NOTHING: readonly ChatMessage[] = [];

/**
 * Where a window lies in its conversation:
 * - behind: at the end of what was known when the line broke; the newest page has yet to come;
 * - awaited: the same, and the person has asked for that page, even if it replaces what they read;
 * - present: it holds all that was written up to now, the newest page and since then each message;
 * - past: on older history, where it stays;
 * - returning: on older history, until the newest page comes.
 */
type Place = 'behind' | 'awaited' | 'present' | 'past' | 'returning';

/** What is loaded of one conversation. */
class HistoryWindow {
  /** Unknown until something is asked for. */
  names?: Names;
  place: Place = 'behind';
  /** Absent until something has come. */
  list?: GrowingList<ChatMessage>;
  /** There are older messages; absent until a page has come. */
  hasMore?: boolean;
  /** The message that was last asked for, where the server no longer has it. */
  notFoundId?: string;
  /** The page that continues the window, by the time that it lies before. */
  older?: Asked<number>;
  /** The message that the window is to move to. */
  jump?: Asked<string>;
  /** Where the history is being read further back by itself: the time that the next page lies before. */
  readingBack?: number;
  /** It is from before the last break: what it holds may have been taken back since. */
  isUnproven = false;
  /** Where it ended at each break, so that the next page can tell a hole in the history. */
  cuts: readonly number[] = [];

  /** For screens: the very same list until it changes. */
  get all(): readonly ChatMessage[] {
    return this.list?.all ?? NOTHING;
  }

  /** The messages as they are at this moment, for a look that ends before the next change. */
  get now(): readonly ChatMessage[] {
    return this.list?.shared ?? NOTHING;
  }

  /** It lies on older history. */
  get isParked(): boolean {
    return this.place === 'past' || this.place === 'returning';
  }

  /** The newest message, unless the window lies in the past. */
  get newest(): ChatMessage | undefined {
    return this.isParked ? undefined : this.now.at(-1);
  }

  /** The message is loaded, and there are newer ones. */
  isOlder(messageId: string): boolean {
    const at = this.now.findLastIndex((m) => m.id === messageId);
    return at >= 0 && (this.isParked || at < this.now.length - 1);
  }

  /** The messages, if nothing is missing of what was written after that time. */
  loadedSince(ts: number): readonly ChatMessage[] | undefined {
    const isWhole = this.hasMore === false || (this.now[0]?.ts ?? ts + 1) <= ts;
    return isWhole && !this.isParked ? this.now : undefined;
  }
}

/** What screens see of a window. */
type Shown = Pick<HistoryWindow, 'place' | 'list' | 'hasMore' | 'notFoundId'>;

interface HistoryWindowsOptions {
  readonly signal: Signal;
  readonly clock: Clock;
  /** `page` says which; the newest one without it. True when it was asked for at once. */
  readonly ask: (names: Names, page: object) => boolean;
}

/** So many messages stay loaded of a conversation that nobody has open. */
const KEPT = 300;
const UNKNOWN: Readonly<HistoryWindow> = new HistoryWindow();

export class HistoryWindows {
  private readonly windows = new Map<string, HistoryWindow>();
  /** The messages that came live since the connection was made. */
  private readonly news = new Set<string>();
  /** The newest of them, which nobody has asked about yet. */
  private latestNews: string[] = [];

  /** The server finds the place of a message in the past. */
  canJump = false;

  constructor(private readonly options: HistoryWindowsOptions) {}

  // --- What is asked for

  /** Asks for the newest page, and leaves a parked window where it is. */
  askNewest(key: string, names: Names): boolean {
    return this.ask(this.of(key), names, {});
  }

  /** Asks for the newest page, by which a parked window returns to the present. */
  request(key: string, names: Names): boolean {
    const window = this.of(key);
    if (window.place === 'behind') window.place = 'awaited';
    if (window.place === 'past') window.place = 'returning';
    return this.askNewest(key, names);
  }

  returnToPresent(key: string, names: Names): void {
    this.cancelJump(key);
    this.request(key, names);
  }

  loadOlder(key: string, names: Names): void {
    const window = this.of(key);
    const oldest = window.now[0];
    if (!oldest || !window.hasMore || this.isOpen(window.older)) return;
    window.older = this.asked(oldest.ts);
    this.ask(window, names, { before: oldest.ts, beforeId: oldest.id });
  }

  jump(key: string, names: Names, messageId: string): void {
    const window = this.of(key);
    this.show(window, { notFoundId: undefined });
    window.jump = this.asked(messageId);
    if (window.place === 'awaited') window.place = 'behind';
    if (window.place === 'returning') window.place = 'past';
    this.ask(window, names, { aroundId: messageId });
  }

  cancelJump(key: string): void {
    this.of(key).jump = undefined;
  }

  /** The server has begun or ceased to find such places. A thread that looks at the past returns by itself then. */
  allowJumps(canJump: boolean): void {
    if (canJump === this.canJump) return;
    this.canJump = canJump;
    this.options.signal.changed();
    if (canJump) return;
    for (const [key, window] of this.windows) {
      window.jump = undefined;
      if (window.isParked && window.names) this.request(key, window.names);
    }
  }

  // --- What is known

  at(key: string): Readonly<HistoryWindow> {
    return this.windows.get(key) ?? UNKNOWN;
  }

  keys(): Iterable<string> {
    return this.windows.keys();
  }

  /** In which conversation the message is loaded. */
  keyOf(messageId: string): string | undefined {
    for (const [key, { now }] of this.windows) if (now.some((m) => m.id === messageId)) return key;
    return undefined;
  }

  /** Whether the message came live since the connection was made. */
  readonly isNews = (message: ChatMessage): boolean => this.allNews().has(message.id);

  private allNews(): Set<string> {
    for (const id of this.latestNews) this.news.add(id);
    this.latestNews = [];
    return this.news;
  }

  // --- What happens

  /** A new connection: nothing says what has happened to the messages that are loaded. */
  onConnected(canJump: boolean): void {
    this.markResync();
    this.canJump = canJump;
    this.allNews().clear();
    for (const [key, window] of this.windows) {
      const isMoreAwaited = window.older !== undefined;
      window.older = window.readingBack = undefined;
      if (window.list) window.isUnproven = true;
      if (window.place === 'present') window.place = 'behind';
      if (!canJump) {
        window.jump = undefined;
        if (window.isParked) this.show(window, { place: 'behind' });
      }
      // Whoever stands at the end of what is loaded still waits for more.
      if (isMoreAwaited && window.names) this.loadOlder(key, window.names);
    }
  }

  /** Notes where the windows end, so that the next page can tell a hole in the history. */
  markResync(): void {
    for (const window of this.windows.values()) {
      const { now } = window;
      const newest = now.at(-1);
      if (!newest) continue;
      const { cuts, dropUpTo } = pushResyncCut(window.cuts, newest.ts);
      window.cuts = cuts;
      if (dropUpTo === undefined || now[0]!.ts > dropUpTo) continue;
      this.put(
        window,
        now.filter((m) => m.ts > dropUpTo),
        { hasMore: true },
      );
    }
  }

  /** False when the message is there already. `lastTs`: the newest that is known of the conversation. */
  add(key: string, names: Names, message: ChatMessage, lastTs: number): boolean {
    const window = this.of(key);
    const { now, list } = window;
    const place = placeIn(now, message);
    if (place === null) return false;
    this.latestNews.push(message.id);
    if (window.isParked) return true;
    // The answer to a text that was sent again may be a message from long ago: it stands in the history.
    if (place === 0 && message.ts < lastTs) this.askNewest(key, names);
    else if (place === now.length)
      this.show(window, { list: list?.with(message) ?? new GrowingList([message]) });
    else this.put(window, now.toSpliced(place, 0, message));
    return true;
  }

  /** Puts these messages in place of the loaded ones. */
  set(key: string, messages: readonly ChatMessage[], hasMore = this.at(key).hasMore): void {
    this.put(this.of(key), messages, { hasMore });
  }

  /** Lets go of the beginning of a window that nobody has open, once live messages have made it long. */
  shorten(key: string): void {
    const window = this.of(key);
    const { now } = window;
    // A page that is on its way continues the window where it begins now.
    if (now.length < 2 * KEPT || window.older || window.readingBack !== undefined) return;
    const news = this.allNews();
    for (const { id } of now.slice(0, -KEPT)) news.delete(id);
    this.put(window, now.slice(-KEPT), { hasMore: true });
  }

  /** Puts a changed message in its place; gives it back when it is loaded. */
  change(
    key: string,
    messageId: string,
    change: (message: ChatMessage) => ChatMessage,
  ): ChatMessage | undefined {
    const window = this.at(key).now;
    const at = window.findLastIndex((m) => m.id === messageId);
    const before = window[at];
    if (!before) return undefined;
    const after = change(before);
    if (after !== before) this.set(key, window.with(at, after));
    return after;
  }

  /**
   * Null for a page that nobody waits for, as it would tear a hole that nothing closes, and for one that would take the
   * messages away before somebody who is reading further up in them.
   */
  takePage(key: string, page: HistoryFrame, isReadingUp = false): MergedHistory<ChatMessage> | null {
    const window = this.of(key);
    if (!this.isAwaited(window, page) || (isReadingUp && this.parkBeforeGap(window, page))) return null;
    const { before, aroundId } = page;
    if (aroundId !== undefined) window.jump = undefined;
    if (aroundId !== undefined && !page.messages.some(({ id }) => id === aroundId)) {
      this.show(window, { notFoundId: aroundId });
      const isBehind = window.place === 'behind' || window.place === 'awaited';
      if (window.names && isBehind) this.askNewest(key, window.names);
      return null;
    }
    const { now: messages, hasMore, isParked: hasMoreNewer, cuts } = window;
    const context = { messages, hasMore, hasMoreNewer, cuts, isNews: this.isNews };
    const merged = mergeHistoryPage(context, page);
    // An older page that is still to come fits only where it was asked for.
    const awaited = window.older?.value;
    if (awaited === before || merged.messages[0]?.ts !== awaited) window.older = undefined;
    this.put(window, merged.messages, { hasMore: merged.hasMore });
    if (before === undefined) {
      window.cuts = [];
      this.show(window, { place: merged.hasMoreNewer ? 'past' : 'present' });
    }
    return merged;
  }

  /** Leaves the window in the past when more was written during a break than the newest page holds. */
  private parkBeforeGap(window: HistoryWindow, page: HistoryFrame): boolean {
    const mayStay = window.place === 'behind' || window.place === 'present';
    if (!this.canJump || !mayStay || page.aroundId !== undefined) return false;
    const cut = gapCut(window.now, page, window.cuts);
    if (cut === undefined) return false;
    this.put(
      window,
      window.now.filter((m) => m.ts <= cut),
      { place: 'past' },
    );
    return true;
  }

  /** How far back the history has been read from the present by this page; undefined when it says nothing of that. */
  readBackBy(key: string, page: HistoryFrame): number | undefined {
    const isNewest = page.before === undefined;
    const isNext = page.before === this.at(key).readingBack;
    return page.aroundId === undefined && (isNewest || isNext) ? pageReachesBackTo(page) : undefined;
  }

  /**
   * Asks for the page before this one as long as somebody has to know what lies there: up to that time, or, with
   * `provesAll`, until all is compared that is loaded from before the last break.
   */
  readOn(key: string, page: HistoryFrame, upTo: number, provesAll: boolean): void {
    const window = this.of(key);
    const from = pageReachesBackTo(page);
    const start = window.isParked ? undefined : window.now[0]?.ts;
    if (start === undefined || from <= start) window.isUnproven = false;
    const until = provesAll && window.isUnproven ? Math.min(upTo, start!) : upTo;
    const oldest = page.messages.find((m) => m.ts === from);
    const isFurther = from < (page.before ?? Number.POSITIVE_INFINITY);
    if (!oldest || !window.names || from <= until || !isFurther) {
      window.readingBack = undefined;
      return;
    }
    window.readingBack = from;
    this.ask(window, window.names, { before: from, beforeId: oldest.id });
  }

  keep(isKept: (key: string) => boolean): void {
    for (const key of this.windows.keys()) {
      if (!isKept(key) && this.windows.delete(key)) this.options.signal.changed();
    }
  }

  private isAwaited(
    { place, now, older, jump, readingBack, isParked }: HistoryWindow,
    page: HistoryFrame,
  ): boolean {
    const { before, aroundId } = page;
    if (aroundId !== undefined) return jump?.value === aroundId && this.isOpen(jump);
    if (before === undefined) return place !== 'past';
    if (older?.value === before) return true;
    // A jump may have put another window in the place of the one that the page would continue.
    return readingBack === before && !isParked && (now[0]?.ts ?? before) <= before;
  }

  private of(key: string): HistoryWindow {
    const held = this.windows.get(key);
    if (held) return held;
    const window = new HistoryWindow();
    this.windows.set(key, window);
    return window;
  }

  /** Takes the array over; the one that `now` gave changes nothing. */
  private put(window: HistoryWindow, messages: readonly ChatMessage[], more: Partial<Shown> = {}): void {
    const list = messages === window.now ? window.list : new GrowingList(messages);
    this.show(window, { list, ...more });
  }

  private show(window: HistoryWindow, changes: Partial<Shown>): void {
    const names = Object.keys(changes) as (keyof Shown)[];
    if (names.every((name) => window[name] === changes[name])) return;
    Object.assign(window, changes);
    this.options.signal.changed();
  }

  private asked<T>(value: T): Asked<T> {
    return { value, at: this.options.clock.monotonic() };
  }

  private isOpen(asked: Asked<unknown> | undefined): boolean {
    return asked !== undefined && this.options.clock.monotonic() - asked.at < WAITER_TIMEOUT_MS;
  }

  private ask(window: HistoryWindow, names: Names, page: object): boolean {
    window.names = names;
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
