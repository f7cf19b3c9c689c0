import { expect, it } from 'vitest';
import { decodeSlot, isValidDiceValue, matchDiceEmoji } from './dice';

it('recognises dice emoji and decodes slot values', () => {
  expect([' ⚽\uFE0F ', '🎲🎲', '🎲'].map(matchDiceEmoji)).toEqual(['soccer', undefined, 'die']);
  expect([1, 22, 64].map(decodeSlot)).toEqual([
    [0, 0, 0],
    [1, 1, 1],
    [3, 3, 3],
  ]);
  const throws: [string, number][] = [
    ['slot', 64],
    ['slot', 65],
    ['die', 2.5],
    ['basketball', 6],
    ['toString', 1],
  ];
  expect(throws.map(([kind, value]) => isValidDiceValue(kind, value))).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
});
