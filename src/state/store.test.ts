import { expect, test } from 'vitest';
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
