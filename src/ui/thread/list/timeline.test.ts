import { expect, test } from 'vitest';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { TransferPhase, TransferView } from '../../../vocabulary/files/transfers';
import { threadRowKey } from './threadRow';
import { latchTransfers, type TimelineInput, timelineOf } from './timeline';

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

const nothing: TimelineInput = {
  messages: [],
  selfUserId: 'me',
  hasMore: false,
  hasMoreNewer: false,
  unsent: [],
  latched: new Set(),
  today: new Date(2026, 2, 10).getTime(),
};
const keys = (input: Partial<TimelineInput>) => timelineOf({ ...nothing, ...input }).rows.map(threadRowKey);

test('rows of all kinds stand by time, messages first, and unsent ones below everything', () => {
  const listed = keys({
    messages: [message('a', 0), message('b', 5)],
    transfers: [transfer('t', 0, 'ready'), { ...transfer('old', 1, 'ready'), superseded: true }],
    calls: [call('c', 3)],
    unsent: [{ nonce: 'n', conversation: 'ann', body: 'hi', queuedAt: at(-9) }],
  });
  expect(listed.slice(0, -1)).toEqual(['pending:n', 'b', 'c:c', 'f:t', 'a']);
  expect(listed.at(-1)).toMatch(/^d:/);
});

test('items outside the loaded messages are left out, except for transfers that were seen running', () => {
  const fileTransfers = [transfer('running', 0, 'downloading'), transfer('done', 0, 'completed')];
  const latched = latchTransfers(new Set(), fileTransfers);
  const finished = [transfer('running', 0, 'completed'), transfer('done', 0, 'completed')];
  expect(latchTransfers(latched, finished)).toBe(latched);
  const thread = {
    messages: [message('a', 5)],
    transfers: finished,
    latched,
    calls: [call('early', 0), call('late', 9)],
  };
  const calls = (input: Partial<TimelineInput>) =>
    keys({ ...thread, ...input }).filter((key) => /^[cf]:/.test(key));
  expect(calls({ hasMore: true })).toEqual(['c:late', 'f:running']);
  expect(calls({ hasMoreNewer: true })).toEqual(['c:early', 'f:done', 'f:running']);
});

test('a failed secret message shows the text of its thread', () => {
  const send = { conversation: 'ann', body: 'hi', queuedAt: noon };
  const { rows } = timelineOf({
    ...nothing,
    unsent: [
      { ...send, nonce: 'failed', failed: 'timeout' },
      { ...send, nonce: 'sending' },
    ],
    wordings: new Map([['failed', { label: 'Held back', retryable: false }]]),
  });
  expect(
    rows.flatMap((row) => (row.kind === 'pending' ? [[row.item.label, row.item.retryable]] : [])),
  ).toEqual([
    // Below the other from the start, where it stays once that one is sent.
    ['Held back', false],
    ['Sending…', false],
  ]);
});

test('a reply with pictures shows its quote while they are uploaded', () => {
  const preview = { items: [], caption: '', replyToId: 'a', startedAt: noon };
  const upload = { preview, stopping: false };
  const { rows } = timelineOf({ ...nothing, messages: [message('a', 0)], upload });
  expect(rows[0]).toMatchObject({ kind: 'pending', item: { replyTo: { fromUserId: 'ann', body: 'a' } } });
});

test('a text that is written during an upload stands above it, where it stays once it is sent', () => {
  const upload = { preview: { items: [], caption: '', startedAt: noon }, stopping: false };
  const text = { nonce: 'n', conversation: 'ann', body: 'hi', queuedAt: at(1) };
  const listed = keys({ messages: [message('a', 0)], unsent: [text], upload });
  expect(listed.slice(0, 3)).toEqual([`pending:upload:${noon}`, 'pending:n', 'a']);
});

test('updating the last list gives the same rows as a new list, and the same objects for unchanged rows', () => {
  const messages = Array.from({ length: 60 }, (_, i) => message(`m${i}`, i * 37, i % 5 < 2 ? 'ann' : 'bob'));
  const input = {
    ...nothing,
    messages,
    calls: [call('c1', 37 * 20), call('c2', 37 * 59)],
    transfers: [transfer('t', 37 * 50, 'ready')],
    unsent: [{ nonce: 'n', conversation: 'ann', body: 'hi', queuedAt: noon }],
  };
  const before = timelineOf(input);
  const edited = { ...messages[40]!, body: 'edited' };
  const changes: Record<string, Partial<TimelineInput>> = {
    added: { messages: [...messages, message('new', 37 * 60)] },
    edited: { messages: messages.with(40, edited) },
    deleted: { messages: messages.toSpliced(20, 1) },
    older: { messages: [message('older', -5), ...messages] },
    emptied: { messages: [] },
    'a call more': { calls: [...input.calls, call('c3', 37 * 30)] },
    'a call less': { calls: input.calls.slice(1) },
    'a transfer that goes on': { transfers: [transfer('t', 37 * 50, 'completed')] },
  };
  const known = new Set(before.rows);
  const drawn = timelineOf({ ...input, ...changes.edited }, before).rows.filter((row) => !known.has(row));
  expect(drawn.map(threadRowKey)).toEqual(['m40']);
  for (const [name, change] of Object.entries(changes)) {
    const after = timelineOf({ ...input, ...change }, before);
    expect(after.rows, name).toEqual(timelineOf({ ...input, ...change }).rows);
  }
});

test('a message that arrived while the thread was open keeps its row object when the list is made anew', () => {
  const messages = Array.from({ length: 5 }, (_, i) => message(`m${i}`, i));
  let list: ReturnType<typeof timelineOf> | null = null;
  for (const count of [3, 4, 5]) list = timelineOf({ ...nothing, messages: messages.slice(0, count) }, list);
  const anew = timelineOf({ ...nothing, messages, calls: [] }, list);
  expect(anew.rows.every((row, i) => row === list?.rows[i])).toBe(true);
});
