// A conversation as the flat list of rows that its screen draws.
//
// Rows are built anew for each change of the thread, so a message that did not change must get its very row
// back: of ten thousand rows, one new message then draws one.
import type { PrivateReply } from '../../../gateway/chats/privateReplies';
import { aiClusterKey } from '../../../vocabulary/aiTexts';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import { type CalendarDay, dayKey, startOfDay, startOfDayAfter } from '../../../vocabulary/dates/calendar';
import { dayLabel } from '../../../vocabulary/dates/timeLabels';
import type { TransferView } from '../../../vocabulary/files/transfers';
import type { PendingThreadRow } from './unsentRows';

/** Longest time between two rows of one run. */
export const GROUP_GAP_MS = 300_000;
export const LIST_PAD_H = 12;
/** Widest a message column may be, as a part of the list's inner width. */
export const COLUMN_MAX_FRACTION = 0.82;
export const BUBBLE_PAD_H = 12;

interface ItemOfKind {
  readonly msg: ChatMessage;
  readonly file: TransferView;
  readonly call: CallEvent;
  readonly private: PrivateReply;
  readonly pending: PendingThreadRow;
}

/** A row before its place among the others is known. */
export type ThreadItem = {
  readonly [K in keyof ItemOfKind]: { readonly kind: K; readonly item: ItemOfKind[K] };
}[keyof ItemOfKind];

export type ThreadItemRow = ThreadItem & {
  /** The first of a run of one sender, where name and picture stand. */
  readonly startsRun: boolean;
  /** Starts a run within its day, and so stands off from the row above. */
  readonly gapAbove: boolean;
};

export interface ThreadDayRow {
  readonly kind: 'day';
  readonly key: CalendarDay;
  readonly label: string;
}

export type ThreadRow = ThreadItemRow | ThreadDayRow;

export interface ClusterItem {
  readonly ts: number;
  readonly senderId: string;
  readonly breaksCluster: boolean;
}

export interface ClusterMark {
  /** Null unless the item is the first of its day. */
  readonly dividerLabel: string | null;
  readonly startsGroup: boolean;
}

export const messageClusterItem = (message: ChatMessage): ClusterItem => ({
  ts: message.ts,
  senderId: aiClusterKey(message.fromUserId, message.ai),
  breaksCluster: message.kind === 'call',
});

function clusterItemOf({ kind, item }: ThreadItem): ClusterItem {
  switch (kind) {
    case 'msg':
      return messageClusterItem(item);
    case 'pending':
      return { ts: item.ts, senderId: item.fromUserId, breaksCluster: item.status === 'failed' };
    case 'private':
      return { ts: item.ts, senderId: item.fromUserId, breaksCluster: true };
    default:
      return { ts: item.ts, senderId: '', breaksCluster: true };
  }
}

/** Tells for one time after the other whether it lies on another day than the one before. */
function dayChanges(): (ts: number) => boolean {
  let [from, to] = [Number.NaN, Number.NaN];
  return (ts) => {
    if (ts >= from && ts < to) return false;
    from = startOfDay(ts);
    to = startOfDayAfter(ts, 1);
    return true;
  };
}

export function computeClusters(
  items: readonly ClusterItem[],
  now: number,
  gap: number = GROUP_GAP_MS,
): ClusterMark[] {
  const isNewDay = dayChanges();
  let before: ClusterItem | undefined;
  return items.map((item) => {
    const firstOfDay = isNewDay(item.ts);
    const startsGroup =
      firstOfDay ||
      !before ||
      item.breaksCluster ||
      before.breaksCluster ||
      before.senderId !== item.senderId ||
      item.ts - before.ts > gap;
    before = item;
    return { dividerLabel: firstOfDay ? dayLabel(item.ts, now) : null, startsGroup };
  });
}

const itemRows = new WeakMap<ThreadItem['item'], ThreadItemRow>();

function itemRow({ kind, item }: ThreadItem, startsRun: boolean, gapAbove: boolean): ThreadItemRow {
  const held = itemRows.get(item);
  if (held?.kind === kind && held.startsRun === startsRun && held.gapAbove === gapAbove) return held;
  const row = { kind, item, startsRun, gapAbove } as ThreadItemRow;
  itemRows.set(item, row);
  return row;
}

/**
 * Takes the items oldest first. `known` is the row of the first one where the items before it, on which it
 * depends, are left out.
 */
export function withSenderRuns(
  items: readonly ThreadItem[],
  now: number,
  known?: ThreadRow,
): readonly ThreadItemRow[] {
  const marks = computeClusters(items.map(clusterItemOf), now);
  return items.map((item, i) => {
    if (known && known.kind !== 'day' && known.item === item.item) return known;
    const { startsGroup, dividerLabel } = marks[i]!;
    return itemRow(item, startsGroup, startsGroup && dividerLabel === null);
  });
}

const dayRows = new WeakMap<ThreadItem['item'], ThreadDayRow>();

function dayRow({ item }: ThreadItemRow, now: number): ThreadDayRow {
  const label = dayLabel(item.ts, now);
  const held = dayRows.get(item);
  if (held?.label === label) return held;
  const row: ThreadDayRow = { kind: 'day', key: dayKey(item.ts), label };
  dayRows.set(item, row);
  return row;
}

/** Takes the rows oldest first and gives them newest first, each day's row above its rows. */
export function withDayDividers(rows: readonly ThreadItemRow[], now: number): ThreadRow[] {
  const isNewDay = dayChanges();
  const all: ThreadRow[] = [];
  for (const row of rows) {
    if (isNewDay(row.item.ts)) all.push(dayRow(row, now));
    all.push(row);
  }
  return all.reverse();
}

/** Whether the message was deleted, or scrolled away with its page, rather than being not loaded yet. */
export function isGoneFromWindow(
  message: Pick<ChatMessage, 'id' | 'ts'>,
  window: readonly Pick<ChatMessage, 'id' | 'ts'>[],
  { hasMore, hasMoreNewer }: { readonly hasMore: boolean; readonly hasMoreNewer: boolean },
): boolean {
  const [oldest, newest] = [window[0], window.at(-1)];
  if (!oldest || !newest) return false;
  if (hasMore && message.ts <= oldest.ts) return false;
  if (hasMoreNewer && message.ts >= newest.ts) return false;
  return !window.some(({ id }) => id === message.id);
}
