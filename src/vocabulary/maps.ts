// Changes to immutable maps. Each gives the very same map back when nothing changed, so that
// whoever compares by identity draws nothing again.

export function withKey<K, V>(map: ReadonlyMap<K, V>, key: K, value: V): ReadonlyMap<K, V> {
  if (Object.is(map.get(key), value) && map.has(key)) return map;
  return new Map(map).set(key, value);
}

export function withoutKey<K, V>(map: ReadonlyMap<K, V>, key: K): ReadonlyMap<K, V> {
  if (!map.has(key)) return map;
  const next = new Map(map);
  next.delete(key);
  return next;
}

/** Keeps only the entries whose key is in `keep`. */
export function pruneKeys<K, V>(map: ReadonlyMap<K, V>, keep: { has(key: K): boolean }): ReadonlyMap<K, V> {
  return pruneWhere(map, (_value, key) => !keep.has(key));
}

/** Drops the entries for which `drop` holds. */
export function pruneWhere<K, V>(
  map: ReadonlyMap<K, V>,
  drop: (value: V, key: K) => boolean,
): ReadonlyMap<K, V> {
  let next: Map<K, V> | undefined;
  for (const [key, value] of map) {
    if (!drop(value, key)) continue;
    next ??= new Map(map);
    next.delete(key);
  }
  return next ?? map;
}
