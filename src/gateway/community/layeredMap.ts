/** A part of the map this large may lie over it before it is worked in. */
const MOST_ABOVE = 1 / 32;

class LayeredMap<K, V> implements ReadonlyMap<K, V> {
  readonly size: number;

  constructor(
    readonly below: ReadonlyMap<K, V>,
    readonly above: ReadonlyMap<K, V>,
  ) {
    let added = 0;
    for (const key of above.keys()) if (!below.has(key)) added++;
    this.size = below.size + added;
  }

  get(key: K): V | undefined {
    return this.above.has(key) ? this.above.get(key) : this.below.get(key);
  }

  has(key: K): boolean {
    return this.above.has(key) || this.below.has(key);
  }

  *entries(): Generator<[K, V], undefined> {
    for (const [key, value] of this.below) {
      yield [key, this.above.has(key) ? (this.above.get(key) as V) : value];
    }
    for (const entry of this.above) if (!this.below.has(entry[0])) yield entry;
  }

  *keys(): Generator<K, undefined> {
    for (const [key] of this.entries()) yield key;
  }

  *values(): Generator<V, undefined> {
    for (const [, value] of this.entries()) yield value;
  }

  [Symbol.iterator](): Generator<[K, V], undefined> {
    return this.entries();
  }

  forEach(callback: (value: V, key: K, map: ReadonlyMap<K, V>) => void): void {
    for (const [key, value] of this.entries()) callback(value, key, this);
  }
}

/**
 * The map with newer values. Copying one of ten thousand entries for each change would cost several
 * frames of drawing, so the changes to a large map lie over it and are worked in only now and then.
 */
export function withNewer<K, V>(
  map: ReadonlyMap<K, V>,
  newer: readonly (readonly [K, V])[],
): ReadonlyMap<K, V> {
  if (newer.length === 0) return map;
  const isLayered = map instanceof LayeredMap;
  const below: ReadonlyMap<K, V> = isLayered ? map.below : map;
  const above = new Map<K, V>(isLayered ? map.above : []);
  for (const [key, value] of newer) above.set(key, value);
  if (above.size <= below.size * MOST_ABOVE) return new LayeredMap(below, above);
  const whole = new Map(below);
  for (const [key, value] of above) whole.set(key, value);
  return whole;
}
