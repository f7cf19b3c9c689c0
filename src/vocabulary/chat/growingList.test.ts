import { expect, test } from 'vitest';
import { GrowingList } from './growingList';

test('a list grows without changing what was read of it', () => {
  const one = new GrowingList([1]);
  const two = one.with(2);
  const other = one.with(3);
  expect([one.all, two.all, other.all]).toEqual([[1], [1, 2], [1, 3]]);
  expect([one.at(1), two.at(-1), two.at(-3)]).toEqual([undefined, 2, undefined]);
});
