/*
 * Pins down the composer's pure decisions: finding, ranking and keeping mentions, editing text at
 * the caret, dropping an echo of sent text, and choosing what the buttons do. Plain values go in
 * and the returned values are compared, so no field is drawn and the tests share no changing
 * state. Time is passed in as a number, which lets the echo window be tested to the millisecond.
 */
import { expect, test } from 'vitest';
import type { MentionCandidate } from '../threadTypes';
import {
  type AttachMeans,
  applyMentionPick,
  attachActions,
  detectMentionQuery,
  emojiDrawerBack,
  insertAtCaret,
  paperclipBehaviour,
  paperclipLabel,
  type SendSituation,
  sameMentions,
  searchMentions,
  sendPlan,
  stripSentEcho,
  survivingMentions,
  trailingTool,
} from './composerRules';

// The last two rows sit on either side of the look-back limit. With 32 letters the caret is at 33
// and the search starts at 0, where the "@" is; with 33 it starts at 1 and misses it.
test.each([
  ['@', { query: '', start: 0 }],
  ['hi @Ada Lov', { query: 'Ada Lov', start: 3 }],
  ['hi\n@Ada @Bo', { query: 'Bo', start: 8 }],
  ['ada@example', null],
  ['@Ada\nhello', null],
  [`@${'x'.repeat(32)}`, { query: 'x'.repeat(32), start: 0 }],
  [`@${'x'.repeat(33)}`, null],
])('the mention being typed in %j', (text, expected) => {
  expect(detectMentionQuery(text, text.length)).toEqual(expected);
});

test('a mention is looked for before the caret and outside the excluded spans', () => {
  expect(detectMentionQuery('@Ada', 0)).toBe(null);
  expect(detectMentionQuery('@Ada', 2)).toEqual({ query: 'A', start: 0 });
  // The "@" is at 2, so a span ending at 3 covers it, while one ending at 2 does not, its end
  // being exclusive.
  expect(detectMentionQuery('a @b', 4, [{ start: 0, end: 3 }])).toBe(null);
  expect(detectMentionQuery('a @b', 4, [{ start: 0, end: 2 }])).not.toBe(null);
});

test('people are found by the start of their name first, the shortest first', () => {
  const people = ['Joanna', 'Anna', 'Ann Lee', 'Ann', 'Bo'].map(
    (name): MentionCandidate => ({ userId: name, name }),
  );
  const found = (query: string, limit?: number) =>
    searchMentions(people, query, limit).map(({ name }) => name);
  // Joanna is shorter than Ann Lee but comes last, because a match inside the name ranks below one
  // at its start.
  expect(found('ANN')).toEqual(['Ann', 'Anna', 'Ann Lee', 'Joanna']);
  // The query is not trimmed: its closing space rules out Ann and Anna.
  expect(found('ann ')).toEqual(['Ann Lee']);
  // With nothing typed, names go by alphabet and not by length.
  expect(found('', 3)).toEqual(['Ann', 'Ann Lee', 'Anna']);
  expect(found('  ')).toEqual([]);
});

test('a message mentions those picked whose name is still in it, each once', () => {
  expect(applyMentionPick('hi @an, you', 3, 6, 'Ann')).toEqual({ text: 'hi @Ann , you', caret: 8 });
  const ann = { userId: '1', name: 'Ann' };
  const bot = { userId: '1', name: 'Helper', kind: 'bot' } as const;
  // Person and bot share the id but have different keys, so both stay. The second Ann is a
  // duplicate, and "ann" fails because case counts.
  const kept = survivingMentions('@Ann and @Helper', [ann, bot, ann, { userId: '2', name: 'ann' }]);
  expect(kept).toEqual([ann, bot]);
  expect(survivingMentions('Ann', [ann])).toBe(undefined);
  expect(sameMentions([ann, bot], [bot, ann, ann])).toBe(true);
  expect(sameMentions([ann], [{ ...ann, kind: 'bot' }])).toBe(false);
  expect(sameMentions(undefined, [])).toBe(true);
});

test('an emoji takes the place of the selection, wherever its ends lie', () => {
  // The ends are put in order first, so "bc" is replaced. The caret moves from 1 to 3, as the
  // emoji takes two UTF-16 units.
  expect(insertAtCaret('abcd', { start: 3, end: 1 }, '🎉')).toEqual({ text: 'a🎉d', caret: 3 });
  expect(insertAtCaret('ab', { start: 9, end: -2 }, 'x')).toEqual({ text: 'x', caret: 1 });
});

test('a keyboard that still holds the sent text adds only what is new', () => {
  const echo = { text: 'hello', base: 'draft ', at: 1000 };
  // Exactly 600 ms still counts, and the echo is kept so that the next keystroke is stripped too.
  expect(stripSentEcho(echo, 'hellox', 1600)).toEqual({ text: 'draft x', echo });
  for (const [text, now] of [
    ['hellox', 1601],
    ['hello', 1000],
    ['help me', 1000],
  ] as const) {
    expect(stripSentEcho(echo, text, now)).toEqual({ text, echo: null });
  }
});

/**
 * Photos in flight are recognised by identity, so tray and flight must hold the same objects.
 */
const [photo, sent] = [{ id: 1 }, { id: 2 }];
const flight = { items: [sent], caption: 'look', emptied: false };
type Case = [string, Partial<SendSituation<object>>, object];
test.each<Case>([
  ['text alone', { raw: ' hi ' }, { kind: 'text' }],
  ['blanks alone', { raw: '  ' }, { kind: 'none' }],
  ['photos, with or without text', { tray: [photo] }, { kind: 'media', items: [photo] }],
  ['while picking', { raw: 'hi', picking: true }, { kind: 'none' }],
  ['new photos during an upload', { raw: 'hi', tray: [photo, sent], flight }, { kind: 'none' }],
  ['the caption under way', { raw: 'look', tray: [sent], flight }, { kind: 'none' }],
  ['another text', { raw: 'hi', tray: [sent], flight: { ...flight, emptied: true } }, { kind: 'text' }],
  [
    'text beside photos without caption',
    { raw: 'hi', flight: { ...flight, caption: ' ' } },
    { kind: 'text' },
  ],
  ['an upload without flight', { raw: 'hi', uploading: true }, { kind: 'text' }],
])('the send button with %s', (_, situation, expected) => {
  const idle = { raw: '', tray: [], picking: false, uploading: false, flight: null };
  expect(sendPlan({ ...idle, ...situation })).toEqual(expected);
});

test.each<[AttachMeans, string, string]>([
  [{ attachable: true, filesEnabled: true, legacyFile: true }, 'sheet', 'Attach a photo or video or a file'],
  [{ attachable: true, filesEnabled: false, legacyFile: false }, 'sheet', 'Attach a photo or video'],
  [{ attachable: false, filesEnabled: true, legacyFile: true }, 'direct', 'Send a file'],
])('the paperclip with %j', (means, behaviour, label) => {
  const actions = attachActions(means);
  expect([paperclipBehaviour(actions), paperclipLabel(actions, true)]).toEqual([behaviour, label]);
});

test('the paperclip hides when nothing can be attached', () => {
  // Enabled files need a conversation that carries media, so they add nothing here.
  const none = attachActions({ attachable: false, filesEnabled: true, legacyFile: false });
  expect(paperclipBehaviour(none)).toBe('hidden');
});

test('the camera gives way to the format button as soon as something is typed', () => {
  const field = { fmtOpen: false, attachable: true, draft: '' };
  expect(trailingTool(field)).toBe('camera');
  // A single blank already counts as typed, since the draft is not trimmed.
  for (const change of [{ draft: ' ' }, { fmtOpen: true }, { attachable: false }]) {
    expect(trailingTool({ ...field, ...change })).toBe('format');
  }
});

test('the emoji drawer steps back one at a time', () => {
  expect((['search', 'browse', 'off'] as const).map(emojiDrawerBack)).toEqual(['browse', 'off', 'off']);
});
