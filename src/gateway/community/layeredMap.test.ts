import { expect, test } from 'vitest';
import { withNewer } from './layeredMap';

test('a large map with many small changes reads like one that was copied each time', () => {
  const start: ReadonlyMap<number, string> = new Map(Array.from({ length: 200 }, (_, i) => [i, 'old']));
  const copied = new Map(start);
  let map = start;
  for (let i = 0; i < 40; i++) {
    const key = (i * 7) % 230;
    const before = map;
    const held = before.get(key);
    map = withNewer(map, [[key, `new ${i}`]]);
    copied.set(key, `new ${i}`);
    expect(before.get(key)).toBe(held);
    expect([map.size, map.has(key), map.has(999)]).toEqual([copied.size, true, false]);
    expect([...map]).toEqual([...copied]);
  }
  expect([...map.values()]).toEqual([...copied.values()]);
  expect(withNewer(map, [])).toBe(map);
});
