import { expect, test } from 'vitest';
import { createOpQueue } from '../vocabulary/opQueue';
import { createStore } from './store';

test('a store tells each listener of real changes, until it leaves', () => {
  const store = createStore(1);
  const heard: string[] = [];
  const leaveFirst = store.subscribe(() => {
    heard.push(`first ${store.get()}`);
    leaveSecond();
  });
  const leaveSecond = store.subscribe(() => heard.push('second'));
  store.subscribe(() => heard.push(`third ${store.get()}`));
  store.set(1);
  store.set(2);
  leaveFirst();
  store.set(3);
  expect(heard).toEqual(['first 2', 'third 2', 'third 3']);
});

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
