import { expect, test } from 'vitest';
import { fullDate } from '../dates/timeLabels';
import {
  authorLabel,
  avatarInitial,
  communityInitials,
  fakesTagAsNewName,
  firstClusterEnd,
  groupLabel,
  identityChangeConfirmText,
  parseHandle,
  sanitizeSingleLineName,
  unresolvedAuthor,
  writtenHandle,
} from './names';

test.each([
  ['  ', '?'],
  [' émile', 'É'],
  ['e\u0301mile', 'E\u0301'],
  ['🇳🇱🇧🇪', '🇳🇱'],
  ['👍🏽 ok', '👍🏽'],
  ['👩‍💻x', '👩‍💻'],
  ['ßa', 'SS'],
  ['\u200fשרה', 'ש'],
])('the avatar of "%s" shows %s', (name, initial) => {
  expect(avatarInitial(name)).toBe(initial);
});

test('letters are not joined, and a joiner at the end joins nothing', () => {
  expect(firstClusterEnd('a\u200db')).toBe(1);
  expect(firstClusterEnd('👩\u200d')).toBe(2);
});

test.each([
  ['', '?'],
  ['Dev Team', 'DT'],
  ['gaming', 'Ga'],
  ['🎮 Gamers', '🎮'],
  ['#general chat', 'GC'],
  ['ß club', 'ßC'],
  ['!!!', '!'],
  ['Dev 🎮', 'De'],
  ['A-team', 'A'],
  ['\u200fשלום \u200fעולם', 'שע'],
])('the icon of "%s" shows %s', (name, initials) => {
  expect(communityInitials(name)).toBe(initials);
});

test('an untitled group is named after the others in it', () => {
  const members = [...'SABCDE'].map((id) => ({ userId: id, displayName: id }));
  const label = (count: number, name = ' ') => groupLabel({ name, members: members.slice(0, count) }, 'S');
  expect([1, 2, 3, 4, 5, 6].map((n) => label(n))).toEqual([
    'Just you',
    'A',
    'A & B',
    'A, B & C',
    'A, B, C & D',
    'A, B, C & 2 more',
  ]);
  expect(label(3, ' Us ')).toBe('Us');
});

test.each([
  [' Tibo # 1234 ', { name: 'Tibo', discriminator: '1234' }],
  ['A#B#1234', { name: 'A#B', discriminator: '1234' }],
  ['Tibo#123', undefined],
  ['Tibo#12345', undefined],
  ['#1234', undefined],
  ['Tibo#１２３４', undefined],
  ['\u200e\u2068דנה\u2069#0042', { name: 'דנה', discriminator: '0042' }],
])('reads the handle "%s"', (text, handle) => {
  expect(parseHandle(text)).toEqual(handle);
});

test.each(['Ada#0937', 'Ada#۰۹۳۷', '\u200fAda # \u200f٠٩٣٧', 'Ada＃０９３７', 'Ada#०९३७', 'Ada#𝟘𝟡𝟛𝟟'])(
  'the handle "%s" may come from any keyboard',
  (text) => expect(writtenHandle(text)).toBe('Ada#0937'),
);

test('a display name becomes one clean line', () => {
  expect(sanitizeSingleLineName('a\u200bb\nc', 32)).toBe('a b c');
  expect(sanitizeSingleLineName('\u3164\u3164', 32)).toBe('');
  expect(sanitizeSingleLineName(`${'x'.repeat(31)} yyyyyyyy`, 32)).toBe('x'.repeat(31));
  expect(sanitizeSingleLineName(`${'x'.repeat(31)}😀`, 32)).toBe('x'.repeat(31));
});

test.each([
  ['Tibo ＃1', true],
  ['Tibo ♯ ab7', true],
  ['Tibo ＃ abcd7', false],
  ['Tibo ♯ 😀a7', true],
  ['Tibo ♯ 😀😀7', false],
  ['Tibo ♯𝟙', true],
  ['Tibo #1', false],
  ['Tibo ＃\u0301１', true],
])('"%s" imitates a tag: %s', (name, fakes) => {
  expect(fakesTagAsNewName(name)).toBe(fakes);
  expect(fakesTagAsNewName(name, ` ${name}`)).toBe(false);
});

test('bots are marked once', () => {
  expect(authorLabel({ name: 'Pixel', isBot: true })).toBe('Pixel (bot)');
  expect(authorLabel({ name: 'Pixel bot', isBot: true, nameSaysBot: true })).toBe('Pixel bot');
  expect(authorLabel(unresolvedAuthor('bot', 'Someone'))).toBe('Deleted bot');
  expect(authorLabel(unresolvedAuthor('user', 'Someone'))).toBe('Someone');
});

test('a change of identity names the day from which the next one is free', () => {
  const now = Date.UTC(2024, 0, 1, 12);
  const text = identityChangeConfirmText('Tibo', '1234', now);
  expect(text.title).toBe('Change your handle to Tibo#1234?');
  expect(text.body).toContain(`until ${fullDate(Date.UTC(2024, 0, 31, 12))}. Friends`);
  expect(identityChangeConfirmText('Tibo', undefined, now).confirm).toBe('Change name');
});
