import { expect, test } from 'vitest';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { TransferPhase, TransferView } from '../../../vocabulary/files/transfers';
import { latchTransfers, type ThreadListInput, threadList, threadRowKey } from './listedRows';

const MINUTE = 60_000;
const noon = new Date(2026, 2, 10, 12).getTime();
const at = (minute: number) => noon + minute * MINUTE;
const message = (id: string, minute: number, fromUserId = 'ann') => ({
  id,
  ts: at(minute),
  fromUserId,
  body: id,
});
const call = (id: string, minute: number): CallEvent => ({
  id,
  ts: at(minute),
  callerId: 'ann',
  calleeId: 'me',
  outcome: 'missed',
  kind: 'voice',
  durationSec: 0,
});
const transfer = (transferId: string, minute: number, phase: TransferPhase) =>
  ({ transferId, ts: at(minute), phase }) as TransferView;

const nothing: ThreadListInput = {
  messages: [],
  selfUserId: 'me',
  hasMore: false,
  latched: new Set(),
  waiting: false,
  upload: null,
  sendKey: 'key',
  today: new Date(2026, 2, 10).getTime(),
};
const keys = (input: Partial<ThreadListInput>) => threadList({ ...nothing, ...input }).rows.map(threadRowKey);

test('rows of all kinds stand by time, messages first, and unsent ones below everything', () => {
  const listed = keys({
    messages: [message('a', 0), message('b', 5)],
    fileTransfers: [transfer('t', 0, 'ready'), { ...transfer('old', 1, 'ready'), superseded: true }],
    callEvents: [call('c', 3)],
    pendingSends: [{ nonce: 'n', toUserId: 'ann', body: 'hi', queuedAt: at(-9) }],
  });
  expect(listed.slice(0, -1)).toEqual(['pending:n', 'b', 'c:c', 'f:t', 'a']);
  expect(listed.at(-1)).toMatch(/^d:/);
});

test('what lies outside the loaded window is left out, but for a transfer that was seen at work', () => {
  const fileTransfers = [transfer('running', 0, 'downloading'), transfer('done', 0, 'completed')];
  const latched = latchTransfers(new Set(), fileTransfers);
  const finished = [transfer('running', 0, 'completed'), transfer('done', 0, 'completed')];
  expect(latchTransfers(latched, finished)).toBe(latched);
  const thread = {
    messages: [message('a', 5)],
    fileTransfers: finished,
    latched,
    callEvents: [call('early', 0), call('late', 9)],
  };
  const calls = (input: Partial<ThreadListInput>) =>
    keys({ ...thread, ...input }).filter((key) => /^[cf]:/.test(key));
  expect(calls({ hasMore: true })).toEqual(['c:late', 'f:running']);
  expect(calls({ hasMoreNewer: true })).toEqual(['c:early', 'f:done', 'f:running']);
});

test('a failed secret send takes the words of its thread, and a waiting one says what it waits for', () => {
  const send = { toUserId: 'ann', body: 'hi', queuedAt: noon };
  const { rows } = threadList({
    ...nothing,
    waiting: true,
    pendingSends: [
      { ...send, nonce: 'failed', failed: 'timeout' },
      { ...send, nonce: 'sending' },
    ],
    overrides: new Map([['failed', { label: 'Held back', retryable: false }]]),
  });
  expect(
    rows.flatMap((row) => (row.kind === 'pending' ? [[row.item.label, row.item.retryable]] : [])),
  ).toEqual([
    ['Waiting for connection…', false],
    ['Held back', false],
  ]);
});

test('working on from the last list gives the rows of a fresh one, the unchanged among them the very same', () => {
  const messages = Array.from({ length: 60 }, (_, i) => message(`m${i}`, i * 37, i % 5 < 2 ? 'ann' : 'bob'));
  const input = {
    ...nothing,
    callEvents: [call('c1', 37 * 20), call('c2', 37 * 59)],
    pendingSends: [{ nonce: 'n', toUserId: 'ann', body: 'hi', queuedAt: noon }],
  };
  const before = threadList({ ...input, messages });
  const edited = { ...messages[40]!, body: 'edited' };
  const changes: Record<string, typeof messages> = {
    added: [...messages, message('new', 37 * 60)],
    edited: messages.with(40, edited),
    deleted: messages.toSpliced(20, 1),
    older: [message('older', -5), ...messages],
    emptied: [],
  };
  const known = new Set(before.rows);
  const drawn = threadList({ ...input, messages: changes.edited! }, before).rows.filter(
    (row) => !known.has(row),
  );
  expect(drawn.map(threadRowKey)).toEqual(['m40']);
  for (const [name, next] of Object.entries(changes)) {
    const after = threadList({ ...input, messages: next }, before);
    expect(after.rows, name).toEqual(threadList({ ...input, messages: next }).rows);
  }
});

test('a message that came while the thread was open keeps its row when everything is listed anew', () => {
  const messages = Array.from({ length: 5 }, (_, i) => message(`m${i}`, i));
  let list: ReturnType<typeof threadList> | null = null;
  for (const count of [3, 4, 5]) list = threadList({ ...nothing, messages: messages.slice(0, count) }, list);
  const anew = threadList({ ...nothing, messages, callEvents: [] }, list);
  expect(anew.rows.every((row, i) => row === list?.rows[i])).toBe(true);
});
