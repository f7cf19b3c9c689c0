// Groups the rows of a conversation by day, and within a day into runs of one sender.
// The rows are made anew for each change of the thread. A message that has not changed must get the same row object as
// before, so that one new message among ten thousand draws one row.
import { aiClusterKey } from '../../../vocabulary/aiTexts';
import { dayKey, startOfDay, startOfDayAfter } from '../../../vocabulary/dates/calendar';
import { dayLabel } from '../../../vocabulary/dates/timeLabels';
import type { ThreadDayRow, ThreadItem, ThreadItemRow, ThreadRow } from './threadRow';

/** In milliseconds. After a longer pause, the sender is named again. */
export const GROUP_GAP_MS = 300_000;

interface ClusterItem {
  readonly ts: number;
  readonly senderId: string;
  readonly breaksCluster: boolean;
}

interface ClusterMark {
  /** Null unless the item is the first of its day. */
  readonly dividerLabel: string | null;
  readonly startsGroup: boolean;
}

function clusterItemOf({ kind, item }: ThreadItem): ClusterItem {
  switch (kind) {
    case 'msg':
      return {
        ts: item.ts,
        senderId: aiClusterKey(item.fromUserId, item.ai),
        breaksCluster: item.kind === 'call',
      };
    case 'pending':
      return { ts: item.ts, senderId: item.fromUserId, breaksCluster: item.status === 'failed' };
    case 'private':
      return { ts: item.ts, senderId: item.fromUserId, breaksCluster: true };
    default:
      return { ts: item.ts, senderId: '', breaksCluster: true };
  }
}

/**
 * Returns a function that takes one time after another, and tells whether each is on another day than the one before.
 */
function dayChanges(): (ts: number) => boolean {
  let [from, to] = [Number.NaN, Number.NaN];
  return (ts) => {
    if (ts >= from && ts < to) return false;
    from = startOfDay(ts);
    to = startOfDayAfter(ts, 1);
    return true;
  };
}

function computeClusters(items: readonly ClusterItem[], now: number): ClusterMark[] {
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
      item.ts - before.ts > GROUP_GAP_MS;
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
 * Takes the items oldest first. If earlier items are left out, `known` is the former row of the first one, which
 * depends on them.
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

/** Takes the rows oldest first and returns them newest first, with the row of each day above its messages. */
export function withDayDividers(rows: readonly ThreadItemRow[], now: number): ThreadRow[] {
  const isNewDay = dayChanges();
  const all: ThreadRow[] = [];
  for (const row of rows) {
    if (isNewDay(row.item.ts)) all.push(dayRow(row, now));
    all.push(row);
  }
  return all.reverse();
}
