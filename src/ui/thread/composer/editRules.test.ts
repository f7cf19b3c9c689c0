import { expect, test } from 'vitest';
import type { ThreadMessage } from '../conversation';
import {
  beginEdit,
  type Composing,
  type EditSurroundings,
  endEdit,
  reviewEdits,
  saveEdit,
  takeBack,
  takeFullText,
} from './editRules';

const messageOf = (id: string, more: Partial<ThreadMessage> = {}): ThreadMessage => ({
  id,
  ts: Number(id),
  fromUserId: 'me',
  body: `body ${id}`,
  ...more,
});
const empty: Composing = { text: '', picked: [], edit: null, sent: new Map() };
const saved = (text: string, messageId = '2', before = empty) =>
  saveEdit({ ...beginEdit(before, messageOf(messageId), { text: '' }), text });
const around = (changed: Partial<ThreadMessage> | null, rejections: [string, string][] = []) =>
  ({
    messages: [messageOf('1'), ...(changed ? [messageOf('2', changed)] : []), messageOf('3')],
    hasMore: true,
    hasMoreNewer: false,
    rejections: new Map(rejections),
    canPost: true,
  }) satisfies EditSurroundings;

const long = 'long '.repeat(500).trim();

test.each<[string, string, Partial<ThreadMessage>, boolean]>([
  ['the saved text, without its blanks', ' new ', { editedAt: 5, body: 'new' }, true],
  ['the beginning of a long one', long, { editedAt: 5, body: long.slice(0, 99), fullLen: long.length }, true],
  ['the edit of somebody else', 'new', { editedAt: 5, body: 'theirs' }, false],
  ['a longer text with the same beginning', long, { editedAt: 5, body: 'long', fullLen: 9999 }, false],
  ['the text before the edit', 'new', { body: 'new' }, false],
])('an edit counts as stored or not when the message carries %s', (_, text, message, isStored) => {
  expect(reviewEdits(saved(text), around(message)).now.sent.has('2')).toBe(!isStored);
});

test('a refused edit comes back, though the edit that overtook it was seen first', () => {
  const theirs = { editedAt: 5, body: 'theirs' };
  const overtaken = reviewEdits({ ...saved('mine'), text: 'draft' }, around(theirs)).now;
  const { now, says, heard } = reviewEdits(overtaken, around(theirs, [['2', 'stale']]));
  expect(now).toMatchObject({
    text: 'mine',
    edit: { id: '2', base: 5, prevDraft: 'draft', notice: 'Edited elsewhere — send to replace that edit' },
  });
  expect(says[0]).toMatch(/^Your edit wasn’t saved. This message was edited/);
  expect([heard, now.sent.size]).toEqual([['2'], 0]);
});

test('a refused edit waits for the open one to end, and says so once', () => {
  const busy = beginEdit(saved('mine'), messageOf('3'), { text: 'other' });
  const refused = reviewEdits(busy, around({}, [['2', 'throttled']]));
  expect(refused.says).toEqual(['An edit couldn’t be saved — it reopens when you finish this one.']);
  expect(reviewEdits(refused.now, around({}))).toEqual({ now: refused.now, says: [], heard: [] });
  expect(reviewEdits(endEdit(refused.now), around({})).now.text).toBe('mine');

  const again = beginEdit(saved('mine'), messageOf('2'), { text: 'once more' });
  const dropped = reviewEdits(again, around({}, [['2', 'stale']]));
  expect([dropped.says, dropped.now.sent.size, dropped.now.text]).toEqual([[], 0, 'once more']);
});

test('a refused edit waits while its message is not loaded, and goes with a deleted one', () => {
  const refusal: [string, string][] = [['2', 'stale']];
  const later = { ...around(null, refusal), messages: [messageOf('7')] };
  const waiting = reviewEdits(saved('mine'), later).now;
  expect(waiting.edit).toBe(null);
  expect(reviewEdits(waiting, around({})).now.text).toBe('mine');
  expect(reviewEdits(waiting, around(null)).now).toEqual(empty);
});

test('an edit whose message is deleted can’t be saved, and says so once', () => {
  const editing = beginEdit(empty, messageOf('2'), { text: 'mine' });
  const { now, says } = reviewEdits(editing, around(null));
  expect([now.edit?.gone, now.text, says.length]).toEqual([true, 'mine', 1]);
  expect(reviewEdits(now, around(null))).toMatchObject({ now, says: [] });
  expect(reviewEdits(now, around({})).now.edit?.gone).toBe(false);
});

test('the draft from before the first of several edits comes back, with what was returned meanwhile', () => {
  const first = beginEdit({ ...empty, text: 'draft' }, messageOf('1'), { text: 'one' });
  const second = beginEdit(first, messageOf('2', { editedAt: 4 }), null);
  expect(second).toMatchObject({ text: '', edit: { loading: true, base: 4 } });
  expect(takeFullText(second, '1', { text: 'late' })).toBe(second);
  const loaded = takeFullText(second, '2', { text: 'whole', base: 6 });
  expect(loaded).toMatchObject({ text: 'whole', edit: { loading: false, base: 6 } });
  expect(endEdit(takeBack(loaded, { text: 'caption', picked: [] })).text).toBe('draft\ncaption');
});
