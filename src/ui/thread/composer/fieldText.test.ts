import { expect, test } from 'vitest';
import { caretAfter, insertAtCaret, stripSentEcho } from './fieldText';

test('an emoji takes the place of the selection, wherever its ends lie', () => {
  expect(insertAtCaret('abcd', { start: 3, end: 1 }, '🎉')).toEqual({ text: 'a🎉d', caret: 3 });
  expect(insertAtCaret('ab', { start: 9, end: -2 }, 'x')).toEqual({ text: 'x', caret: 1 });
});

test('if the keyboard still has the sent text, only what is new is added', () => {
  const echo = { text: 'hello', base: 'draft ', at: 1000 };
  expect(stripSentEcho(echo, 'hellox', 1600)).toEqual({ text: 'draft x', echo });
  for (const [text, now] of [
    ['hellox', 1601],
    ['hello', 1000],
    ['help me', 1000],
  ] as const) {
    expect(stripSentEcho(echo, text, now)).toEqual({ text, echo: null });
  }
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
