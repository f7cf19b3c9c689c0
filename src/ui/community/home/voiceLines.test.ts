import { expect, test } from 'vitest';
import { voiceNames, voiceTalkingLine } from './voiceLines';

test.each([
  [[], 0, 'Nobody is in the call yet.'],
  [[], 1, '1 person is in the call.'],
  [[], 3, '3 people are in the call.'],
  [['Ann'], 0, 'Ann is in the call.'],
  [['Ann', 'Ben'], 0, 'Ann and Ben are in the call.'],
  [['Ann'], 2, 'Ann and 2 others are in the call.'],
  [['Ann', 'Ben', 'Cat'], 0, 'Ann, Ben and 1 other are in the call.'],
])('a call with %j and %i unnamed others reads: %s', (names, unnamed, line) => {
  expect(voiceTalkingLine(names, unnamed)).toBe(line);
});

test('people missing from the roster are counted without a name', () => {
  const roster = new Map([['ann', { displayName: 'Ann' }]]);
  expect(voiceNames(['x', 'ann'], roster)).toEqual({ names: ['Ann'], unnamed: 1 });
  expect(voiceNames(['ann'], undefined)).toEqual({ names: [], unnamed: 1 });
});
