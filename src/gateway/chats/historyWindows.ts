// The loaded part of each conversation's history, its window, and the requests for more of it.
import type { Clock } from '../../platform/clock';
import type { Signal } from '../../state/signal';
import { GrowingList } from '../../vocabulary/chat/growingList';
import {
  cutsBefore,
  type Dated,
  type HistoryPage,
  type MergedHistory,
  mergeHistoryPage,
  pageReachesBackTo,
  pushResyncCut,
} from '../../vocabulary/chat/history';
import { WAITER_TIMEOUT_MS } from '../../vocabulary/chat/timing';

/** The fields by which frames name a conversation. */
export type Names = Readonly<Record<string, string>>;

interface Asked<T> {
  readonly value: T;
  /** When it was asked for, on the monotonic clock. */
  readonly at: number;
}

const NOTHING: readonly never[] = [];

/**
 * Where a window lies in its conversation:
 * - behind: newer messages may be missing, as after a broken connection; the newest page has yet to come;
 * - awaited: the same, and the person has asked for that page, even if it replaces what they read;
 * - present: it holds the newest page and every message since;
 * - past: on older history, where it stays;
 * - returning: on older history, until the newest page comes.
 */
type Place = 'behind' | 'awaited' | 'present' | 'past' | 'returning';

/** What is loaded of one conversation. */
class HistoryWindow<M extends Dated> {
  /** Set with the first request for a page. */
  names?: Names;
  place: Place = 'behind';
  /** Absent until a message or a page has come. */
  list?: GrowingList<M>;
  /** Whether there are older messages; absent until a page has come. */
  hasMore?: boolean;
  /** The message of the last jump, if the server no longer has it. */
  notFoundId?: string;
  /** The request for the next older page, by the time that the page lies before. */
  older?: Asked<number>;
  /** The jump whose page has yet to come, by the message that it leads to. */
  jump?: Asked<string>;
  /** Set while older pages are read without the person asking (`readOn`): the time that the next one lies before. */
  readingBack?: number;
  /** The messages are from before the last reconnect: some may have been deleted since. */
  isUnproven = false;
  /** Where the window ended each time the connection broke: by this, the next page can tell a gap in the history. */
  cuts: readonly number[] = [];

  /** The messages for screens: the very same list until it changes. */
  get all(): readonly M[] {
    return this.list?.all ?? NOTHING;
  }

  /** The messages as they are now. The array grows with the next message, so nobody may keep it. */
  get now(): readonly M[] {
    return this.list?.shared ?? NOTHING;
  }

  /** Whether the window shows the past: there may be newer messages than its last one. */
  get isParked(): boolean {
    return this.place === 'past' || this.place === 'returning';
  }

  /** The newest message, unless the window lies in the past. */
  get newest(): M | undefined {
    return this.isParked ? undefined : this.now.at(-1);
  }

  /** Whether the message is known not to be the newest one. */
  isOlder(messageId: string): boolean {
    const at = this.now.findLastIndex((m) => m.id === messageId);
    return at >= 0 && !this.isUnproven && (this.isParked || at < this.now.length - 1);
  }

  /** The loaded messages; undefined if any that were written after `ts` may be missing. */
  loadedSince(ts: number): readonly M[] | undefined {
    const isWhole = this.hasMore === false || (this.now[0]?.ts ?? ts + 1) <= ts;
    return isWhole && !this.isParked ? this.now : undefined;
  }
}

/** The fields whose change the screens have to hear of. */
type Shown<M extends Dated> = Pick<HistoryWindow<M>, 'place' | 'list' | 'hasMore' | 'notFoundId'>;

interface HistoryWindowsOptions {
  readonly signal: Pick<Signal, 'changed'>;
  readonly clock: Clock;
  /** Requests the page that `page` describes, by default the newest. */
  readonly ask: (names: Names, page: object) => void;
}

/** How many messages stay loaded of a conversation that nobody has open. */
const KEPT = 300;
const UNKNOWN: Readonly<HistoryWindow<never>> = new HistoryWindow<never>();

export class HistoryWindows<M extends Dated> {
  private readonly windows = new Map<string, HistoryWindow<M>>();
  /** Ids of the messages that came live on this connection. */
  private readonly live = new Set<string>();
  /** More of these ids; they join `live` when it is next read. */
  private latestLive: string[] = [];

  /** Whether the server can send the page around a message. */
  canJump = false;

  constructor(private readonly options: HistoryWindowsOptions) {}

  // --- Requests for pages

  /** Asks for the newest page, and leaves a parked window where it is. */
  askNewest(key: string, names: Names): void {
    this.ask(this.of(key), names, {});
  }

  /** Asks for the newest page, by which a parked window returns to the present. */
  request(key: string, names: Names): void {
    const window = this.of(key);
    if (window.place === 'behind') window.place = 'awaited';
    if (window.place === 'past') window.place = 'returning';
    this.askNewest(key, names);
  }

  returnToPresent(key: string, names: Names): void {
    this.cancelJump(key);
    this.request(key, names);
  }

  loadOlder(key: string, names: Names): void {
    const window = this.of(key);
    const oldest = window.now[0];
    // Lists that don't fill the screen ask for more as they open. The newest page is requested first: it may be enough.
    const isWanted = window.hasMore ?? window.names !== undefined;
    if (!oldest || !isWanted || this.isOpen(window.older)) return;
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

  /** Called when the server's support for jumps changes. Without it, windows on the past return to the present. */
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

  // --- What is loaded

  at(key: string): Readonly<HistoryWindow<M>> {
    return this.windows.get(key) ?? UNKNOWN;
  }

  keys(): Iterable<string> {
    return this.windows.keys();
  }

  /** The conversation in which the message is loaded. */
  keyOf(messageId: string): string | undefined {
    for (const [key, { now }] of this.windows) if (now.some((m) => m.id === messageId)) return key;
    return undefined;
  }

  /** Whether the message came live since the connection was made. */
  readonly cameLive = (message: M): boolean => this.allLive().has(message.id);

  private allLive(): Set<string> {
    for (const id of this.latestLive) this.live.add(id);
    this.latestLive = [];
    return this.live;
  }

  // --- Changes

  /** Called on a new connection: edits and deletions may have been missed. */
  onConnected(canJump: boolean): void {
    for (const window of this.windows.values()) {
      if (window.place === 'present') window.place = 'behind';
    }
    this.markResync();
    this.allLive().clear();
    for (const [key, window] of this.windows) {
      const isMoreAwaited = window.older !== undefined;
      window.older = window.readingBack = undefined;
      if (window.list) window.isUnproven = true;
      // The request for older messages was lost, and the person still waits for them.
      if (isMoreAwaited && window.names) this.loadOlder(key, window.names);
    }
    this.allowJumps(canJump);
  }

  /** Notes where the windows end that may lack newer messages, so that the next page can tell a gap in the history. */
  markResync(): void {
    for (const window of this.windows.values()) {
      const { now } = window;
      if (window.place === 'present') continue;
      const { cuts, left } = pushResyncCut(window.cuts, now);
      window.cuts = cuts;
      if (left !== now) this.put(window, left, { hasMore: true });
    }
  }

  /** Adds a live message; false if it is there already. `lastTs`: the time of the newest message known so far. */
  add(key: string, names: Names, message: M, lastTs: number): boolean {
    const window = this.of(key);
    const { now, list } = window;
    const place = placeIn(now, message);
    if (place === null) return false;
    this.latestLive.push(message.id);
    if (window.isParked) return true;
    // The echo of a text that was sent again may be an old message. Above the window it would leave a gap, so the
    // newest page is requested instead.
    if (place === 0 && message.ts < lastTs) this.askNewest(key, names);
    else if (place === now.length)
      this.show(window, { list: list?.with(message) ?? new GrowingList([message]) });
    else this.put(window, now.toSpliced(place, 0, message));
    return true;
  }

  /** Puts these messages in place of the loaded ones. */
  set(key: string, messages: readonly M[], hasMore = this.at(key).hasMore): void {
    this.put(this.of(key), messages, { hasMore });
  }

  /** Lets go of the beginning of a window that nobody has open, once live messages have made it long. */
  shorten(key: string): void {
    const window = this.of(key);
    const { now } = window;
    // An older page that was requested has to join the window where it begins now.
    if (now.length < 2 * KEPT || window.older || window.readingBack !== undefined) return;
    const live = this.allLive();
    for (const { id } of now.slice(0, -KEPT)) live.delete(id);
    this.put(window, now.slice(-KEPT), { hasMore: true });
  }

  /** Changes a loaded message, and gives the result; undefined when it isn't loaded. */
  change(key: string, messageId: string, change: (message: M) => M): M | undefined {
    const window = this.at(key).now;
    const at = window.findLastIndex((m) => m.id === messageId);
    const before = window[at];
    if (!before) return undefined;
    const after = change(before);
    if (after !== before) this.set(key, window.with(at, after));
    return after;
  }

  /**
   * Merges a page into the window. Null when the page isn't taken: it was not asked for and would leave a gap, it lacks
   * the message of a jump, or it would replace what the person is reading further up.
   */
  takePage(key: string, page: HistoryPage<M>, isReadingUp = false): MergedHistory<M> | null {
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
    const context = { messages, hasMore, hasMoreNewer, cuts, cameLive: this.cameLive };
    const merged = mergeHistoryPage(context, page);
    // A requested older page fits until another page moves the start of the window. Deletions there leave no gap.
    const awaited = window.older?.value;
    if (awaited === before || merged.messages[0]?.id !== messages[0]?.id) window.older = undefined;
    // A page that is only read to see what was deleted meanwhile must not make the window longer at each reconnect.
    const isCheck = window.isUnproven && before !== undefined && awaited === undefined;
    const surplus = isCheck ? merged.messages.findIndex((m) => m.ts >= (messages[0]?.ts ?? 0)) : 0;
    if (surplus > 0) this.put(window, merged.messages.slice(surplus), { hasMore: true });
    else this.put(window, merged.messages, { hasMore: merged.hasMore });
    if (before === undefined) {
      window.cuts = [];
      this.show(window, { place: merged.hasMoreNewer ? 'past' : 'present' });
    }
    return merged;
  }

  /** Leaves the window in the past when more was written while offline than the newest page holds. */
  private parkBeforeGap(window: HistoryWindow<M>, page: HistoryPage<M>): boolean {
    if (!this.canJump || window.place !== 'behind' || page.aroundId !== undefined) return false;
    const { now, cuts } = window;
    // The window is whole up to the first gap within it. Another one may lie before it.
    const end = cutsBefore(page, cuts).find((cut) => now[0] && now[0].ts <= cut);
    if (end === undefined) return false;
    this.put(
      window,
      now.filter((m) => m.ts <= end),
      { place: 'past', hasMore: true },
    );
    return true;
  }

  /** How far back this page completes the history from the present; undefined if it doesn't continue it. */
  readBackBy(key: string, page: HistoryPage<M>): number | undefined {
    const isNewest = page.before === undefined;
    const isNext = page.before === this.at(key).readingBack;
    return page.aroundId === undefined && (isNewest || isNext) ? pageReachesBackTo(page) : undefined;
  }

  /**
   * Requests the page before this one while more is needed: back to `upTo` and, with `provesAll`, to the start of a
   * window from before the last reconnect.
   */
  readOn(key: string, page: HistoryPage<M>, upTo: number, provesAll: boolean): void {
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
    { place, now, older, jump, readingBack, isParked }: HistoryWindow<M>,
    page: HistoryPage<M>,
  ): boolean {
    const { before, aroundId } = page;
    if (aroundId !== undefined) return jump?.value === aroundId && this.isOpen(jump);
    if (before === undefined) return place !== 'past';
    if (older?.value === before) return true;
    // After a jump, the window may be another one, which this page doesn't continue.
    return readingBack === before && !isParked && (now[0]?.ts ?? before) <= before;
  }

  private of(key: string): HistoryWindow<M> {
    const held = this.windows.get(key);
    if (held) return held;
    const window = new HistoryWindow<M>();
    this.windows.set(key, window);
    return window;
  }

  /** Replaces the messages and keeps the array itself; the array that `now` gave leaves them as they are. */
  private put(window: HistoryWindow<M>, messages: readonly M[], more: Partial<Shown<M>> = {}): void {
    const list = messages === window.now ? window.list : new GrowingList(messages);
    this.show(window, { list, ...more });
  }

  private show(window: HistoryWindow<M>, changes: Partial<Shown<M>>): void {
    const names = Object.keys(changes) as (keyof Shown<M>)[];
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

  private ask(window: HistoryWindow<M>, names: Names, page: object): void {
    window.names = names;
    this.options.ask(names, page);
  }
}

/** Where a message belongs in its window by time; null when it stands there already. */
function placeIn(window: readonly Dated[], { id, ts }: Dated): number | null {
  let place = window.length;
  for (let at = place - 1; at >= 0; at--) {
    const held = window[at]!;
    if (held.ts < ts) break;
    if (held.id === id) return null;
    if (held.ts > ts) place = at;
  }
  return place;
}
