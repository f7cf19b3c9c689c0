// Groups the rows of a conversation by day, and within a day into runs of one sender.
// The rows are made anew for each change of the thread. A message that has not changed must get the same row object as
// before, so that one new message among ten thousand draws one row.
import { aiClusterKey } from '../../../vocabulary/aiTexts';
import { dayKey, startOfDayAfter } from '../../../vocabulary/dates/calendar';
import { dayLabel } from '../../../vocabulary/dates/timeLabels';
import type { ThreadDayRow, ThreadItem, ThreadItemRow, ThreadRow } from './threadRow';

/** In milliseconds. After a longer pause, the sender is named again. */
export const GROUP_GAP_MS = 300_000;

/** Whose run the item belongs to; null for one that stands alone. */
function senderOf({ kind, item }: ThreadItem): string | null {
  if (kind === 'msg' && item.kind !== 'call') return aiClusterKey(item.fromUserId, item.ai);
  return kind === 'pending' && item.status !== 'failed' ? item.fromUserId : null;
}

function isSameRun(before: ThreadItem, item: ThreadItem): boolean {
  const sender = senderOf(item);
  return sender !== null && sender === senderOf(before) && item.item.ts - before.item.ts <= GROUP_GAP_MS;
}

const itemRows = new WeakMap<ThreadItem['item'], ThreadItemRow>();

function itemRow({ kind, item }: ThreadItem, startsRun: boolean, gapAbove: boolean): ThreadItemRow {
  const held = itemRows.get(item);
  if (held?.kind === kind && held.startsRun === startsRun && held.gapAbove === gapAbove) return held;
  const row = { kind, item, startsRun, gapAbove } as ThreadItemRow;
  itemRows.set(item, row);
  return row;
}

const dayRows = new WeakMap<ThreadItem['item'], ThreadDayRow>();

function dayRow({ item }: ThreadItem, now: number): ThreadDayRow {
  const label = dayLabel(item.ts, now);
  const held = dayRows.get(item);
  if (held?.label === label) return held;
  const row: ThreadDayRow = { kind: 'day', key: dayKey(item.ts), label };
  dayRows.set(item, row);
  return row;
}

/**
 * Takes the items oldest first and returns their rows newest first, with the row of each day above its messages.
 * If they continue earlier rows, `joint` is the last item of those.
 */
export function groupedRows(items: readonly ThreadItem[], now: number, joint?: ThreadItem): ThreadRow[] {
  const rows: ThreadRow[] = [];
  let before = joint;
  let dayEnd = joint ? startOfDayAfter(joint.item.ts, 1) : Number.NEGATIVE_INFINITY;
  for (const item of items) {
    const { ts } = item.item;
    const isNewDay = ts >= dayEnd;
    if (isNewDay) {
      dayEnd = startOfDayAfter(ts, 1);
      rows.push(dayRow(item, now));
    }
    const startsRun = isNewDay || !before || !isSameRun(before, item);
    rows.push(itemRow(item, startsRun, startsRun && !isNewDay));
    before = item;
  }
  return rows.reverse();
}
