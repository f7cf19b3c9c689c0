import { expect, test } from 'vitest';
import { OpeningQueue } from './openingQueue';

test('single new rows are opened first, then the page that was requested last, and each row once', () => {
  const queue = new OpeningQueue();
  queue.add('ben', ['b3', 'b2', 'b1']);
  expect(queue.take()).toMatchObject({ id: 'b3', peerId: 'ben', anew: false });
  queue.add('cleo', ['c2', 'c1'], true);
  queue.add('dan', ['d1']);
  queue.add('ben', ['b1']);
  queue.add('cleo', ['c2', 'c1']);
  const order = [];
  for (let row = queue.take(); row; row = queue.take()) order.push([row.id, row.anew]);
  expect(order).toEqual([
    ['d1', false],
    ['b1', false],
    ['c2', true],
    ['c1', true],
    ['b2', false],
  ]);
});
