import { expect, test, vi } from 'vitest';
import { batch } from './signal';
import { createStore } from './store';

test('a batch tells a listener of several stores once, at its end, even when it fails midway', () => {
  const people = createStore(0);
  const groups = createStore(0);
  const listener = vi.fn(() => expect([people.get(), groups.get()]).toEqual([2, 1]));
  people.subscribe(listener);
  const leave = groups.subscribe(listener);
  expect(() =>
    batch(() => {
      people.set(1);
      batch(() => groups.set(1));
      people.set(2);
      throw new Error('bad frame');
    }),
  ).toThrow('bad frame');
  expect(listener).toHaveBeenCalledTimes(1);
  leave();
  groups.set(5);
  expect(listener).toHaveBeenCalledTimes(1);
});

test('a failing listener does not keep the news from the others', () => {
  const store = createStore(0);
  const second = vi.fn();
  store.subscribe(() => {
    throw new Error('broken screen');
  });
  store.subscribe(second);
  expect(() => store.set(1)).toThrow('broken screen');
  expect(second).toHaveBeenCalledTimes(1);
});
