// Which rows belong together: the days of a conversation, and within them the runs of one sender.
//
// Rows are built anew for each change of the thread, so a message that did not change must get its very row
// back: of ten thousand rows, one new message then draws one.
import { aiClusterKey } from '../../../vocabulary/aiTexts';
import { dayKey, startOfDay, startOfDayAfter } from '../../../vocabulary/dates/calendar';
import { dayLabel } from '../../../vocabulary/dates/timeLabels';
import type { ThreadDayRow, ThreadItem, ThreadItemRow, ThreadRow } from './threadRow';

/** Who writes on after a longer pause is named anew. */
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
