// How pages of history join the loaded window of a conversation without hiding a gap.

interface Dated {
  readonly id: string;
  readonly ts: number;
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

export interface HistoryWindow<M extends Dated> {
  /** In ascending `ts`. */
  readonly messages: readonly M[];
  readonly hasMore: boolean;
  /** True while the window is parked away from the present. */
  readonly hasMoreNewer: boolean;
}

/** Per conversation the newest loaded `ts` at each resync: a later page that starts after one may hide a gap. */
export type ResyncCuts = ReadonlyMap<string, readonly number[]>;

export const MAX_RESYNC_CUTS = 32;

const byTs = (a: Dated, b: Dated) => a.ts - b.ts;

const oldestTs = (messages: readonly Dated[]): number =>
  messages.reduce((oldest, m) => Math.min(oldest, m.ts), Number.POSITIVE_INFINITY);

const sorted = <M extends Dated>(messages: readonly M[]): readonly M[] =>
  messages.every((m, at) => at === 0 || messages[at - 1]!.ts <= m.ts) ? messages : [...messages].sort(byTs);

/** Joins a page to a window in ascending `ts`; only where their times overlap is anything looked for. */
function merge<M extends Dated>(window: readonly M[], page: readonly M[]): M[] {
  const added = sorted(page);
  const [first, last] = [added[0], added.at(-1)];
  if (!first || !last || !window[0]) return window.concat(added);
  if (last.ts < window[0].ts) return added.concat(window);
  const kept = window.findLastIndex((m) => m.ts < first.ts) + 1;
  if (kept === window.length) return window.concat(added);
  const byId = new Map<string, M>();
  for (const message of window.slice(kept)) byId.set(message.id, message);
  for (const message of added) byId.set(message.id, message);
  return window.slice(0, kept).concat([...byId.values()].sort(byTs));
}

function gapCut<M extends Dated>(
  loaded: readonly M[],
  page: HistoryPage<M>,
  cuts: readonly number[],
): number | undefined {
  if (page.before !== undefined || loaded.length === 0 || page.messages.length === 0) return undefined;
  const pageStart = oldestTs(page.messages);
  const cut = cuts.reduce((best, c) => (c < pageStart && c > best ? c : best), Number.NEGATIVE_INFINITY);
  return loaded[0]!.ts <= cut ? cut : undefined;
}

export function nextHasMore<M extends Dated>(
  loaded: readonly M[] | undefined,
  page: HistoryPage<M>,
  previous: boolean | undefined,
): boolean {
  const flag = page.hasMore ?? false;
  if (page.before !== undefined || !loaded || loaded.length === 0) return flag;
  // A page that ends inside the window says nothing about what lies before the window.
  const reachesStart = page.messages.length > 0 && oldestTs(page.messages) <= loaded[0]!.ts;
  return reachesStart ? flag : (previous ?? flag);
}

export function mergeHistoryPage<M extends Dated>(
  loaded: readonly M[] | undefined,
  page: HistoryPage<M>,
  previousHasMore?: boolean,
  cuts: readonly number[] = [],
  previousHasMoreNewer = false,
): HistoryWindow<M> {
  const window = loaded ?? [];
  const hasMore = page.hasMore ?? false;
  if (page.aroundId !== undefined) {
    return { messages: merge([], page.messages), hasMore, hasMoreNewer: page.hasMoreNewer ?? false };
  }
  const cut = gapCut(window, page, cuts);
  if (cut !== undefined) {
    const newer = window.filter((m) => m.ts > cut);
    return { messages: merge(merge([], page.messages), newer), hasMore, hasMoreNewer: false };
  }
  const older = page.before !== undefined;
  if (older || !previousHasMoreNewer) {
    return {
      messages: merge(window, page.messages),
      hasMore: nextHasMore(window, page, previousHasMore),
      hasMoreNewer: older && previousHasMoreNewer,
    };
  }
  return { messages: merge([], page.messages), hasMore, hasMoreNewer: false };
}

/** Notes where each loaded window ends now. The first cut always stays, so that the oldest gap is still found. */
export function pushResyncCut(
  cuts: ResyncCuts,
  loaded: Iterable<readonly [string, { at(index: number): Dated | undefined }]>,
): Map<string, readonly number[]> {
  const next = new Map<string, readonly number[]>();
  for (const [conversation, messages] of loaded) {
    const newest = messages.at(-1);
    if (!newest) continue;
    const list = cuts.get(conversation) ?? [];
    if (list.at(-1) === newest.ts) {
      next.set(conversation, list);
      continue;
    }
    const grown = [...list, newest.ts];
    next.set(
      conversation,
      grown.length > MAX_RESYNC_CUTS ? [grown[0]!, ...grown.slice(1 - MAX_RESYNC_CUTS)] : grown,
    );
  }
  return next;
}
