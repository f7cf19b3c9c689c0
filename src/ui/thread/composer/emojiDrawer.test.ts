import { expect, test } from 'vitest';
import { emojiDrawerBack } from './emojiDrawer';

test('the emoji drawer steps back one at a time', () => {
  expect((['search', 'browse', 'off'] as const).map(emojiDrawerBack)).toEqual(['browse', 'off', 'off']);
});
