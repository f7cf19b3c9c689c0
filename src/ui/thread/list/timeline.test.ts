import { describe, expect, test } from 'vitest';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import {
  GROUP_GAP_MS,
  isGoneFromWindow,
  type ThreadItem,
  type ThreadRow,
  withDayDividers,
  withSenderRuns,
} from './timeline';
import { pendingThreadRows, uploadingThreadRow, uploadPercent } from './unsentRows';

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

const rowsOf = (items: readonly ThreadItem[]) => withDayDividers(withSenderRuns(items, today), today);

/** Oldest first: "r" starts a run, "R" with a gap above, "." goes on, a day by its label. */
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

test('rows are right after any change of the items before', () => {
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

describe('unconfirmed sends', () => {
  const send = (fields: Partial<PendingSend>): PendingSend => ({
    nonce: 'n',
    toUserId: 'bob',
    body: ' hi ',
    queuedAt: noon,
    ...fields,
  });
  const row = (fields: Partial<PendingSend>, lastTs: number | null = null) =>
    pendingThreadRows([send(fields)], 'me', lastTs)[0];

  test('stand after everything else', () => {
    expect(row({}, noon + 5000)).toMatchObject({
      id: 'pending:n',
      fromUserId: 'me',
      body: 'hi',
      ts: noon + 5001,
    });
    expect(row({}, noon - 5000)?.ts).toBe(noon);
  });

  test('can be tried again when they hold no media', () => {
    const attachments = [{ id: 'a' }];
    expect(row({ failed: 'timeout' })).toMatchObject({
      status: 'failed',
      retryable: true,
      failure: 'timeout',
    });
    expect(row({ failed: 'timeout', extra: { attachments }, body: ' ' })).toMatchObject({
      retryable: false,
      body: '',
      attachments,
    });
    expect(row({ failed: 'timeout', sentId: 'm' })).toMatchObject({ status: 'sent', retryable: false });
  });

  test('keep their row while nothing about it changes', () => {
    const sends = [send({})];
    const first = pendingThreadRows(sends, 'me', noon);
    expect(pendingThreadRows(sends, 'me', noon)[0]).toBe(first[0]);
    expect(pendingThreadRows(sends, 'me', noon + 1)[0]?.ts).toBe(noon + 2);
  });

  test('a media send shows its caption and how far it is', () => {
    const preview = { items: [], caption: ' look ', startedAt: noon };
    expect(uploadingThreadRow({ stopping: true, preview }, 'k', 'me', noon)).toMatchObject({
      id: 'pending:upload:k',
      nonce: 'upload:k',
      body: 'look',
      ts: noon + 1,
      label: 'Stopping…',
    });
    expect(uploadingThreadRow({ stopping: false }, 'k', 'me', null)).toBeNull();
    expect([-0.1, 0.425, 0.999, 1].map(uploadPercent)).toEqual([0, 42, 99, 99]);
  });
});

test('a message is gone when the window holds its time but not it', () => {
  const at = (ts: number) => ({ id: `${ts}`, ts });
  const window = [at(10), at(20), at(30)];
  const open = { hasMore: true, hasMoreNewer: true };
  const whole = { hasMore: false, hasMoreNewer: false };
  expect(isGoneFromWindow(at(15), window, open)).toBe(true);
  expect(isGoneFromWindow(at(20), window, open)).toBe(false);
  expect([5, 35].map((ts) => isGoneFromWindow(at(ts), window, open))).toEqual([false, false]);
  expect([5, 35].map((ts) => isGoneFromWindow(at(ts), window, whole))).toEqual([true, true]);
  expect(isGoneFromWindow(at(5), [], whole)).toBe(false);
});
