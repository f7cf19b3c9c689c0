import { expect, test } from 'vitest';
import type { ThreadMessage } from '../conversation';
import {
  addText,
  beginEdit,
  type Composing,
  type EditSurroundings,
  endEdit,
  leaveEdit,
  overtakingEdit,
  reviewEdits,
  saveEdit,
  storedEdits,
  takeFullText,
  unsavedEdits,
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
    isFree: true,
  }) satisfies EditSurroundings;

const long = 'long '.repeat(500).trim();

test.each<[string, string, Partial<ThreadMessage>, boolean]>([
  ['the saved text, without its blanks', ' new ', { editedAt: 5, body: 'new' }, true],
  ['the beginning of a long one', long, { editedAt: 5, body: long.slice(0, 99), fullLen: long.length }, true],
  ['the edit of somebody else', 'new', { editedAt: 5, body: 'theirs' }, false],
  ['a longer text with the same beginning', long, { editedAt: 5, body: 'long', fullLen: 9999 }, false],
  ['the text before the edit', 'new', { body: 'new' }, false],
])('whether an edit counts as stored when the message has %s', (_, text, message, isStored) => {
  expect(reviewEdits(saved(text), around(message)).now.sent.has('2')).toBe(!isStored);
});

test('a rejected edit returns to an empty composer, even if the edit from elsewhere arrived before the rejection', () => {
  const theirs = { editedAt: 5, body: 'theirs' };
  const overtaken = reviewEdits(saved('mine'), around(theirs)).now;
  const { now, says, heard } = reviewEdits(overtaken, around(theirs, [['2', 'stale']]));
  expect(now).toMatchObject({
    text: 'mine',
    edit: { id: '2', base: 5, prevDraft: '', notice: 'Edited elsewhere — send to replace that edit' },
  });
  expect(says[0]).toMatch(/^Your edit wasn’t saved. This message was edited/);
  expect([heard, now.sent.size]).toEqual([['2'], 0]);
});

test.each<[string, Composing, object]>([
  ['writing', { ...saved('mine'), text: 'Half a sent' }, {}],
  ['editing another message', beginEdit(saved('mine'), messageOf('3'), { text: 'other' }), {}],
  ['about to reply', saved('mine'), { isFree: false }],
])('a rejected edit does not disturb a person who is %s, and waits at its message', (_, busy, more) => {
  const refused = reviewEdits(busy, { ...around({}, [['2', 'throttled']]), ...more });
  expect(refused.says).toEqual(['An edit couldn’t be saved. It waits at its message.']);
  expect([refused.now.text, refused.now.edit]).toEqual([busy.text, busy.edit]);
  const free = { ...endEdit(refused.now), text: '' };
  expect(reviewEdits(free, around({})).now).toBe(free);
  expect(beginEdit(free, messageOf('2'), { text: 'body 2' })).toMatchObject({
    text: 'mine',
    sent: new Map(),
  });
});

test('a message can be edited again before its first edit is stored, without a conflict between the two', () => {
  const again = beginEdit(saved('first'), messageOf('2'), { text: 'body 2' });
  expect(again.text).toBe('first');
  const stored = { editedAt: 5, body: 'first' };
  // Saved before the first edit is stored, the second one waits for that.
  const waits = saveEdit({ ...again, text: 'second' });
  const sent = reviewEdits(waits, around(stored));
  expect([sent.sends, sent.now.sent.get('2')]).toMatchObject([['2'], { text: 'second', base: 5 }]);
  // Saved after the first edit is stored.
  const goesOn = reviewEdits(again, around(stored)).now;
  expect(saveEdit({ ...goesOn, text: 'second' }).sent.get('2')).toMatchObject({ text: 'second', base: 5 });
  // The first edit is rejected, and the text of the second returns.
  expect(reviewEdits(waits, around({ editedAt: 7 }, [['2', 'stale']])).now).toMatchObject({
    text: 'second',
    edit: { base: 7 },
  });
});

test('an edit that replaced an unanswered one does not conflict with it if only the response was lost', () => {
  const waits = saveEdit({ ...beginEdit(saved('first '), messageOf('2'), null), text: 'second' });
  const overtaking = { ...waits, sent: new Map([['2', overtakingEdit(waits.sent.get('2')!)!]]) };
  const stale: [string, string][] = [['2', 'stale']];
  // The rejection arrives before the messages of the new connection.
  expect(reviewEdits(overtaking, around({}, stale))).toMatchObject({ now: overtaking, heard: [], sends: [] });
  const again = reviewEdits(overtaking, around({ editedAt: 5, body: 'first' }, stale));
  expect(again).toMatchObject({ heard: ['2'], sends: ['2'], says: [] });
  expect(again.now.sent.get('2')).toMatchObject({ text: 'second', base: 5 });
  const elsewhere = reviewEdits(overtaking, around({ editedAt: 5, body: 'theirs' }, stale));
  expect(elsewhere).toMatchObject({ sends: [], now: { text: 'second', edit: { base: 5 } } });
});

test('an edit that was rejected because the server had it already is no failure', () => {
  const busy = { ...saved('mine'), text: 'Half a sent' };
  const refused = reviewEdits(busy, around({}, [['2', 'stale']])).now;
  expect(refused.sent.size).toBe(1);
  expect(reviewEdits(refused, around({ editedAt: 5, body: 'mine' })).now.sent.size).toBe(0);
});

test('after the app was closed, a sent edit still awaits its response, and one that waited for it does not count as sent', () => {
  const first = saved('first');
  const second = saveEdit({ ...beginEdit(first, messageOf('2'), { text: '' }), text: 'second' });
  expect([first, second].map((now) => unsavedEdits(now).map(({ text, reason }) => [text, reason]))).toEqual([
    [['first', undefined]],
    [['second', 'left']],
  ]);
});

test('an edit whose message is deleted can’t be saved, says so once, and leaves its text in the composer', () => {
  const editing = beginEdit({ ...empty, text: 'draft' }, messageOf('2'), { text: 'mine' });
  const { now, says } = reviewEdits(editing, around(null));
  expect(leaveEdit(now).text).toBe('draft');
  expect(leaveEdit({ ...now, text: 'mine, longer' }).text).toBe('draft\nmine, longer');
  expect([now.edit?.gone, now.text, says.length]).toEqual([true, 'mine', 1]);
  expect(reviewEdits(now, around(null))).toMatchObject({ now, says: [] });
  expect(reviewEdits(now, around({})).now.edit?.gone).toBe(false);
});

test('a saved edit whose answer was missed waits at its message, unless the message has its text', () => {
  const reopen = (message: Partial<ThreadMessage>, isAwaited = false) => {
    const edits = storedEdits(unsavedEdits(saved('mine')), () => isAwaited);
    return reviewEdits(addText(empty, { text: '', picked: [], edits }), around(message)).now;
  };
  const theirs = { editedAt: 5, body: 'theirs' };
  const reasons = [reopen({}), reopen(theirs), reopen(theirs, true)].map(({ sent }) => sent.get('2')?.reason);
  expect(reasons).toEqual(['left', 'left', undefined]);
  expect(reopen({ editedAt: 5, body: 'mine' }).sent.size).toBe(0);
  expect(beginEdit(reopen(theirs), messageOf('2', theirs), null)).toMatchObject({
    text: 'mine',
    edit: { base: 5, notice: 'Edited elsewhere — send to replace that edit' },
  });
});

test('a saved edit whose message is deleted before it is stored returns its text to the composer, once', () => {
  const waits = { ...saved('mine'), text: 'draft' };
  const { now, says } = reviewEdits(waits, around(null));
  expect([now.text, now.sent.size, says.length]).toEqual(['draft\nmine', 0, 1]);
  const again = beginEdit(waits, messageOf('2'), null);
  const goesOn = reviewEdits({ ...again, text: 'mine, longer' }, around(null)).now;
  expect(leaveEdit(goesOn).text).toBe('draft\nmine, longer');
  const stopped = reviewEdits(again, around(null)).now;
  expect(leaveEdit(stopped).text).toBe('draft\nmine');
});

test('after several edits, the draft from before the first one returns, with what came back meanwhile', () => {
  const first = beginEdit({ ...empty, text: 'draft' }, messageOf('1'), { text: 'one' });
  const second = beginEdit(first, messageOf('2', { editedAt: 4 }), null);
  expect(second).toMatchObject({ text: '', edit: { loading: true, base: 4 } });
  expect(takeFullText(second, '1', { text: 'late' })).toBe(second);
  const loaded = takeFullText(second, '2', { text: 'whole', base: 6 });
  expect(loaded).toMatchObject({ text: 'whole', edit: { loading: false, base: 6 } });
  expect(endEdit(addText(loaded, { text: 'caption', picked: [] })).text).toBe('draft\ncaption');
});

test('an unfinished edit waits at its message when something else begins, also after the draft was stored', () => {
  const begun = beginEdit({ ...empty, text: 'draft' }, messageOf('2'), { text: 'body 2' });
  expect(leaveEdit(begun)).toMatchObject({ text: 'draft', edit: null, sent: new Map() });
  const other = beginEdit({ ...begun, text: 'half' }, messageOf('3'), { text: 'body 3' });
  expect(other).toMatchObject({ text: 'body 3', edit: { prevDraft: 'draft' } });

  const edits = JSON.parse(JSON.stringify(unsavedEdits(leaveEdit(other))));
  const reopened = reviewEdits(addText(empty, { text: '', picked: [], edits }), around({})).now;
  expect([reopened.text, reopened.edit]).toEqual(['', null]);
  const again = beginEdit(reopened, messageOf('2'), { text: 'body 2' });
  expect([again.text, again.sent.size]).toEqual(['half', 0]);
  // The text is still stored nowhere, though nothing was added to it.
  expect(unsavedEdits(leaveEdit(again))).toEqual(edits);
});
