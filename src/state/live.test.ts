import { expect, test } from 'vitest';
import { LiveLists, LiveMap } from './live';
import { Signal } from './signal';

test('what was read of a map stays so through changes that nobody reads in between', () => {
  const map = new LiveMap<string, number>(new Signal());
  map.set('a', 1);
  map.set('b', 1);
  const read = map.snapshot;
  for (let round = 2; round < 100; round++) {
    map.set('a', round);
    map.set('b', round);
    map.set(`new ${round}`, round);
  }
  expect([...read]).toEqual([
    ['a', 1],
    ['b', 1],
  ]);
  const later = map.snapshot;
  expect([later.get('a'), later.size, map.snapshot === later]).toEqual([99, 100, true]);
});

test('a list that was read keeps its length while more is added', () => {
  const signal = new Signal();
  const lists = new LiveLists<string, number>(signal);
  lists.append('a', 1);
  const read = lists.snapshot;
  lists.append('a', 2);
  lists.append('a', 3);
  expect([read.get('a')?.all, lists.snapshot.get('a')?.all]).toEqual([[1], [1, 2, 3]]);
  const { version } = signal;
  lists.setAll('a', lists.now('a') ?? []);
  expect(signal.version).toBe(version);
});
