import { expect, test } from 'vitest';
import { createOpQueue } from './opQueue';

test('a queue keeps the order and goes on after a failure', async () => {
  const failures: unknown[] = [];
  const queue = createOpQueue((error) => failures.push(error));
  const steps: string[] = [];
  const slow = queue.run(async () => {
    await new Promise((done) => setTimeout(done, 5));
    steps.push('slow');
    return 7;
  });
  const failed = queue.run(() => {
    steps.push('failing');
    throw 'no';
  });
  queue.run(() => steps.push('last'));
  await queue.idle();
  expect(steps).toEqual(['slow', 'failing', 'last']);
  expect([await slow, await failed, failures]).toEqual([7, undefined, ['no']]);
});
