import { expect, test } from 'vitest';
import { GrowingList } from './growingList';
import { VersionedMap } from './versionedMap';

test('each version of a map keeps its own entries, in their order, however far it is left behind', () => {
  let seed = 7;
  const roll = (sides: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % sides;
  };
  let plain = new Map([['k0', 0]]);
  let versioned = VersionedMap.of(plain);
  const past: [VersionedMap<string, number>, Map<string, number>][] = [];
  for (let step = 1; step < 600; step++) {
    const key = `k${roll(40)}`;
    plain = new Map(plain);
    if (roll(20) === 0) {
      plain.delete(key);
      versioned = versioned.without(key);
    } else {
      plain.set(key, step);
      versioned = versioned.with(key, step);
    }
    past.push([versioned, plain]);
  }
  // Read out of order, since reading one version must not disturb another.
  for (let at = 0; at < past.length; at++) {
    const [version, expected] = past[(at * 257) % past.length]!;
    expect([...version]).toEqual([...expected]);
  }
  const [old, was] = past[100]!;
  expect([...old.with('new', 1)]).toEqual([...was, ['new', 1]]);
  expect([...old]).toEqual([...was]);
});

test('a map that says nothing new stays the same object', () => {
  const map = VersionedMap.of([['a', 1]]);
  expect([map.with('a', 1), map.without('b'), VersionedMap.of(map)].every((same) => same === map)).toBe(true);
  expect(map.with('a', 2)).not.toBe(map);
});

test('a list grows without changing what was read of it', () => {
  const one = new GrowingList([1]);
  const two = one.with(2);
  const other = one.with(3);
  expect([one.all, two.all, other.all]).toEqual([[1], [1, 2], [1, 3]]);
  expect([one.at(1), two.at(-1), two.at(-3)]).toEqual([undefined, 2, undefined]);
});
