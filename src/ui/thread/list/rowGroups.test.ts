import { describe, expect, test } from 'vitest';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import { GROUP_GAP_MS, groupedRows } from './rowGroups';
import type { ThreadItem, ThreadRow } from './threadRow';

const today = new Date(2024, 4, 2).getTime();
const noon = today + 43_200_000;

const message = (ts: number, fromUserId = 'ann', more: Partial<ChatMessage> = {}): ThreadItem => ({
  kind: 'msg',
  item: { id: `${ts}`, ts, fromUserId, body: 'x', ...more },
});
const pending = (status: 'sending' | 'failed', ts: number): ThreadItem => ({
  kind: 'pending',
  item: {
    id: `p${ts}`,
    nonce: `${ts}`,
    fromUserId: 'ann',
    body: 'x',
    ts,
    status,
    label: '',
    retryable: false,
  },
});
const transfer = (ts: number) => ({ kind: 'file', item: { ts } }) as ThreadItem;

const rowsOf = (items: readonly ThreadItem[]) => groupedRows(items, today);

/**
 * The rows, oldest first: "r" starts a run, "R" does so below a gap, "." continues one, and a day is shown by its
 * label.
 */
const drawn = (rows: readonly ThreadRow[]) =>
  rows
    .toReversed()
    .map((row) => (row.kind === 'day' ? row.label : row.gapAbove ? 'R' : row.startsRun ? 'r' : '.'));

describe('runs of one sender', () => {
  test.each<[string, ThreadItem[], string[]]>([
    [
      'last as long as no pause is over five minutes',
      [message(noon), message(noon + GROUP_GAP_MS), message(noon + 2 * GROUP_GAP_MS + 1)],
      ['Today', 'r', '.', 'R'],
    ],
    ['end with the day', [message(today - 1), message(today)], ['Yesterday', 'r', 'Today', 'r']],
    [
      'end with another sender',
      [message(noon), message(noon, 'bob'), message(noon, 'bob')],
      ['Today', 'r', 'R', '.'],
    ],
    [
      'keep what an AI wrote apart',
      [message(noon), message(noon, 'ann', { ai: { tokenName: 'a' } })],
      ['Today', 'r', 'R'],
    ],
    ['are split by transfers', [message(noon), transfer(noon), message(noon)], ['Today', 'r', 'R', 'R']],
    [
      'are split by a failed send, not by one under way',
      [message(noon), pending('sending', noon), pending('failed', noon), pending('sending', noon)],
      ['Today', 'r', '.', 'R', 'R'],
    ],
    ['of nothing are nothing', [], []],
  ])('%s', (_, items, expected) => expect(drawn(rowsOf(items))).toEqual(expected));
});

test('a new message leaves every other row the same object', () => {
  const stored = Array.from({ length: 500 }, (_, i) => message(noon - (500 - i) * 400_000));
  const again = () => stored.map(({ kind, item }) => ({ kind, item }) as ThreadItem);
  const before = rowsOf(again());
  const after = rowsOf([...again(), message(noon)]);
  expect(after).toHaveLength(before.length + 1);
  expect(after.slice(1).every((row, i) => row === before[i])).toBe(true);
});

test('rows are correct after any change of the items that they were made of', () => {
  const items = Array.from({ length: 9 }, (_, i) => message(noon + i, i % 4 === 0 ? 'bob' : 'ann'));
  const changes: ThreadItem[][] = [
    items,
    items.toSpliced(4, 1),
    items.toSpliced(5, 0, transfer(noon + 4)),
    items.with(8, pending('failed', noon + 8)),
    [message(noon - 1, 'bob'), ...items],
    items.slice(0, 3),
    items,
  ];
  for (const now of changes) expect(rowsOf(now)).toEqual(rowsOf(structuredClone(now)));
});
