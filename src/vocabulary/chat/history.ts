// How pages of history join the loaded window of a conversation without hiding a gap.

export interface Dated {
  readonly id: string;
  readonly ts: number;
  readonly editedAt?: number;
}

export interface HistoryPage<M extends Dated> {
  readonly messages: readonly M[];
  readonly hasMore?: boolean;
  readonly hasMoreNewer?: boolean;
  /** On a page of older messages: the time that the request named. */
  readonly before?: number;
  /** On a page centred on one message: its id. */
  readonly aroundId?: string;
}

interface HistoryWindow<M extends Dated> {
  /** In ascending `ts`. */
  readonly messages: readonly M[];
  readonly hasMore: boolean;
  /** True while the window shows older history and newer messages are not loaded. */
  readonly hasMoreNewer: boolean;
}

/** The loaded window that a page is merged into, and what has happened since it was loaded. */
export interface PageContext<M extends Dated> extends Partial<HistoryWindow<M>> {
  /**
   * The `ts` of the window's end each time the connection was lost. Between a cut and a page that starts after it,
   * messages may be missing.
   */
  readonly cuts?: readonly number[];
  /**
   * True for a message that came live: the server may have read the page before it stored the message, so a page
   * without it doesn't mean that it was deleted.
   */
  readonly cameLive?: (message: M) => boolean;
}

export interface MergedHistory<M extends Dated> extends HistoryWindow<M> {
  /** Loaded messages that the page shows to be deleted. */
  readonly gone: readonly M[];
}

export const MAX_RESYNC_CUTS = 32;

const byTs = (a: Dated, b: Dated) => a.ts - b.ts;

const sorted = <M extends Dated>(messages: readonly M[]): readonly M[] =>
  messages.every((m, at) => at === 0 || messages[at - 1]!.ts <= m.ts) ? messages : [...messages].sort(byTs);

/** A page with the newest first is turned round, so that messages of the same time stay in order. */
const inOrder = <M extends Dated>(messages: readonly M[]): readonly M[] =>
  sorted(messages.length > 0 && messages[0]!.ts > messages.at(-1)!.ts ? messages.toReversed() : messages);

/** The last one by time; a page may come in any order. */
export const newestOf = <M extends Dated>(messages: readonly M[]): M | undefined => inOrder(messages).at(-1);

/** The `ts` from which the page is complete: a loaded message from then on that isn't in the page was deleted. */
export function pageReachesBackTo({ messages, hasMore }: HistoryPage<Dated>): number {
  if (!hasMore) return Number.NEGATIVE_INFINITY;
  return messages.reduce((oldest, m) => Math.min(oldest, m.ts), Number.POSITIVE_INFINITY);
}

/**
 * Keeps the old object of a message that hasn't changed, so that no screen renders it again, and of one that was edited
 * after the server read the page.
 */
const asHeld = <M extends Dated>(message: M, held: M | undefined): M =>
  held && ((held.editedAt ?? 0) > (message.editedAt ?? 0) || JSON.stringify(held) === JSON.stringify(message))
    ? held
    : message;

/** Merges a page into a window, in ascending `ts`. Only the stretch where their times overlap is compared. */
function join<M extends Dated>(
  window: readonly M[],
  page: HistoryPage<M>,
  cameLive: (message: M) => boolean = () => false,
): { readonly messages: readonly M[]; readonly gone: readonly M[] } {
  const inPage = inOrder(page.messages);
  const from = pageReachesBackTo(page);
  const until = page.before ?? Number.POSITIVE_INFINITY;
  const pageEnd = inPage.at(-1)?.ts ?? Number.NEGATIVE_INFINITY;
  const start = window.findLastIndex((m) => m.ts < from) + 1;
  const end = window.findLastIndex((m) => m.ts < until) + 1;
  const ids = new Set(inPage.map((m) => m.id));
  const held = new Map(window.slice(start).map((m) => [m.id, m]));
  const missing = window.slice(start, Math.max(start, end)).filter((m) => !ids.has(m.id));
  // Several messages can have the same `ts`, and the page may begin between them: those that it lacks come first.
  const stays = new Set(missing.filter((m) => m.ts === from || (cameLive(m) && m.ts > pageEnd)));
  const messages = sorted([
    ...window.slice(0, start),
    ...stays,
    ...inPage.map((m) => asHeld(m, held.get(m.id))),
    ...window.slice(Math.max(start, end)).filter((m) => !ids.has(m.id)),
  ]);
  const isSame = messages.length === window.length && messages.every((m, at) => m === window[at]);
  return { messages: isSame ? window : messages, gone: missing.filter((m) => !stays.has(m)) };
}

/** The cuts that the newest page doesn't reach back to: after each of them, messages may be missing. */
export function cutsBefore(page: HistoryPage<Dated>, cuts: readonly number[]): readonly number[] {
  if (page.before !== undefined || page.messages.length === 0) return [];
  const start = pageReachesBackTo(page);
  return cuts.filter((cut) => cut < start);
}

export function mergeHistoryPage<M extends Dated>(
  { messages: window = [], hasMore, hasMoreNewer = false, cuts = [], cameLive }: PageContext<M>,
  page: HistoryPage<M>,
): MergedHistory<M> {
  const pageHasMore = page.hasMore ?? false;
  const anew = { messages: inOrder(page.messages), hasMore: pageHasMore, gone: [] };
  if (page.aroundId !== undefined) return { ...anew, hasMoreNewer: page.hasMoreNewer ?? false };
  const isOlder = page.before !== undefined;
  if (hasMoreNewer && !isOlder) return { ...anew, hasMoreNewer: false };
  const gaps = cutsBefore(page, cuts);
  if (gaps.length > 0) {
    const lastGap = Math.max(...gaps);
    const newer = window.filter((m) => m.ts > lastGap);
    return { ...join(newer, page, cameLive), hasMore: pageHasMore, hasMoreNewer: false };
  }
  // A page that doesn't reach back to the start of the window says nothing about older messages.
  const reachesStart = window.length === 0 || pageReachesBackTo(page) <= window[0]!.ts;
  return {
    ...join(window, page, cameLive),
    hasMore: reachesStart ? pageHasMore : (hasMore ?? pageHasMore),
    hasMoreNewer: isOlder && hasMoreNewer,
  };
}

/**
 * Adds the end of the loaded window to the cuts. Beyond `MAX_RESYNC_CUTS` the oldest cut is forgotten, and a gap there
 * would go unnoticed: `left` then lacks the messages up to the next cut. Otherwise it is the very same list.
 */
export function pushResyncCut<M extends Dated>(
  cuts: readonly number[],
  loaded: readonly M[],
): { readonly cuts: readonly number[]; readonly left: readonly M[] } {
  // An empty window ends before any message.
  const end = loaded.at(-1)?.ts ?? 0;
  if (cuts.at(-1) === end) return { cuts, left: loaded };
  const grown = [...cuts, end];
  if (grown.length <= MAX_RESYNC_CUTS) return { cuts: grown, left: loaded };
  const kept = grown.slice(1);
  const left = loaded.filter(({ ts }) => ts > kept[0]!);
  return { cuts: kept, left: left.length < loaded.length ? left : loaded };
}
