import { expect, test } from 'vitest';
import { LiveMap } from './live';
import { Signal } from './signal';

test('a snapshot of a map keeps its content, however often the map changes', () => {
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
