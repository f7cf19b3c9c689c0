import { Animated } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DiceKind } from '../../../vocabulary/chat/dice';
import { DiceRoll, throwResult } from './DiceRoll';

test.each<[DiceKind, Record<number, string | undefined>]>([
  [
    'slot',
    {
      1: 'JACKPOT!',
      2: undefined,
      22: 'Winner!',
      43: 'Winner!',
      64: 'JACKPOT!',
      0: undefined,
      65: undefined,
    },
  ],
  ['dart', { 6: 'Bullseye!', 5: 'Score 5', 7: 'Score 7' }],
  ['bowl', { 1: 'Gutter', 3: '5 pins', 6: 'Strike!', 9: 'Score 9' }],
  ['basketball', { 3: 'Miss', 4: 'Score!' }],
  ['soccer', { 2: 'Saved!', 3: 'GOAL!' }],
])('the badge of a %s throw', (kind, texts) => {
  for (const [value, text] of Object.entries(texts)) {
    expect(throwResult(kind, Number(value))?.text).toBe(text);
  }
});

test('a throw is animated once, while it is new', async () => {
  const moves = vi.spyOn(Animated, 'sequence');
  const draw = async (dice: { kind: string; value: number }, ageMs: number) => {
    moves.mockClear();
    const screen = await render(<DiceRoll dice={dice} messageId={dice.kind} ts={Date.now() - ageMs} />);
    const scene = page.getByRole('img').elements()[0]?.getAttribute('aria-label');
    await screen.unmount();
    return [scene, moves.mock.calls.length > 0];
  };
  const die = { kind: 'die', value: 4 };
  expect(await draw(die, 11_000)).toEqual(['dice roll, result 4', true]);
  expect(await draw(die, 0)).toEqual(['dice roll, result 4', false]);
  expect(await draw({ kind: 'dart', value: 2 }, 12_000)).toEqual(['dart throw, result 2', false]);
  expect(await draw({ kind: 'constructor', value: 2 }, 0)).toEqual([undefined, false]);
});
