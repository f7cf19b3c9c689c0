import { expect, test } from 'vitest';
import { caretAfter, insertAtCaret, stripSentEcho } from './fieldText';

test('an emoji takes the place of the selection, wherever its ends lie', () => {
  expect(insertAtCaret('abcd', { start: 3, end: 1 }, '🎉')).toEqual({ text: 'a🎉d', caret: 3 });
  expect(insertAtCaret('ab', { start: 9, end: -2 }, 'x')).toEqual({ text: 'x', caret: 1 });
});

test('while the keyboard still has the sent text or its last word, only what is new is added', () => {
  const echo = { text: 'oh, hello', base: 'draft ', at: 1000 };
  for (const reports of [
    ['oh, hellox', 'oh, helloxy', 'oh, helloxyz'],
    ['draft hellox', 'draft xhelloxy', 'draft xyhelloxyz'],
    // Some scripts compose a letter in steps.
    ['oh, hellow', 'oh, hellox', 'oh, helloxy', 'oh, helloxyz'],
  ]) {
    let now: ReturnType<typeof stripSentEcho> = { text: 'draft ', echo };
    for (const text of reports) now = stripSentEcho(now.echo, now.text, text, 1600);
    expect(now.text).toBe('draft xyz');
  }
  for (const [text, now] of [
    ['oh, hellox', 1601],
    ['oh, hello', 1000],
    ['draft hello', 1000],
    ['draft helloes', 1000],
  ] as const) {
    expect(stripSentEcho(echo, 'draft ', text, now)).toEqual({ text, echo: null });
  }
  const picture = { text: '', base: '', at: 1000 };
  expect(stripSentEcho(picture, 'ha', 'haha ', 1000).text).toBe('haha ');
});

test.each([
  ['ab|cd', 'abXcd', 3],
  ['ab|cd', 'acd', 1],
  ['abcd|', 'abcdX', 5],
  ['a|', 'something else', 14],
])('after %j became %j the caret is at %i', (before, text, caret) => {
  const end = before.indexOf('|');
  expect(caretAfter({ text: before.replace('|', ''), selection: { start: end, end } }, text)).toBe(caret);
});
