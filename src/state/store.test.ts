import { expect, test } from 'vitest';
import { apiOf, createStore, patch } from './store';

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

test('the screens get a new object only when a field really changed', () => {
  const store = createStore({ names: ['Ada'], open: false });
  const api = apiOf(store, { greet: () => `Hi ${store.get().names[0]}` }, store.get);
  const first = api.get();
  patch(store, { open: false, names: undefined });
  expect(api.get()).toBe(first);
  patch(store, { names: ['Bo'] });
  expect(api.get()).not.toBe(first);
  expect(api.get()).toBe(api.get());
  expect([first.names[0], api.get().names[0], api.get().greet()]).toEqual(['Ada', 'Bo', 'Hi Bo']);
  store.reset();
  expect(api.get().names).toBe(first.names);
});
