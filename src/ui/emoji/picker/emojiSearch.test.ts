import { expect, test } from 'vitest';
import * as catalogue from '../catalogue';
import { emojiSearchRow } from './emojiSearch';

test('the emoji search offers results, else recents, else popular ones', () => {
  const row = (query: string, recents: string[]) => {
    const { kind, entries } = emojiSearchRow(catalogue, query, recents);
    return [kind, entries.length, entries[0]?.char];
  };
  expect(row(' tada ', ['👍'])).toEqual(['results', 1, '🎉']);
  expect(row(' ', ['not one', '👍'])).toEqual(['recent', 1, '👍']);
  expect(row('', ['not one'])).toEqual(['popular', 64, '😀']);
});
