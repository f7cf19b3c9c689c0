import { expect, test, vi } from 'vitest';
import { batch } from './signal';
import { apiOf, createFieldStore } from './store';

test('the screens get a new object only when a field really changed', () => {
  const store = createFieldStore({ names: ['Ada'], open: false });
  const api = apiOf(store, { greet: () => `Hi ${store.state.names[0]}` }, () => store.state);
  const first = api.get();
  store.set({ open: false, names: first.names });
  expect(api.get()).toBe(first);
  store.set({ names: ['Bo'] });
  expect(api.get()).not.toBe(first);
  expect(api.get()).toBe(api.get());
  expect([first.names[0], api.get().names[0], api.get().greet()]).toEqual(['Ada', 'Bo', 'Hi Bo']);
  store.reset();
  expect(api.get().names).toBe(first.names);
});

test('a batch tells a listener of several stores once, at its end, even when it fails midway', () => {
  const people = createFieldStore({ count: 0 });
  const groups = createFieldStore({ count: 0 });
  const listener = vi.fn(() => expect([people.state.count, groups.state.count]).toEqual([2, 1]));
  people.subscribe(listener);
  const leave = groups.subscribe(listener);
  expect(() =>
    batch(() => {
      people.set({ count: 1 });
      batch(() => groups.set({ count: 1 }));
      people.set({ count: 2 });
      throw new Error('bad frame');
    }),
  ).toThrow('bad frame');
  expect(listener).toHaveBeenCalledTimes(1);
  leave();
  groups.set({ count: 5 });
  expect(listener).toHaveBeenCalledTimes(1);
});

test('a failing listener does not keep the news from the others', () => {
  const store = createFieldStore({ count: 0 });
  const second = vi.fn();
  store.subscribe(() => {
    throw new Error('broken screen');
  });
  store.subscribe(second);
  expect(() => store.set({ count: 1 })).toThrow('broken screen');
  expect(second).toHaveBeenCalledTimes(1);
});
