// Changes to immutable maps and sets. Each function returns the same object when nothing changed, so that components
// that compare by identity don't render again.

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

/** Puts a member into a set or takes it out. */
export function withMember<T>(set: ReadonlySet<T>, member: T, isIn: boolean): ReadonlySet<T> {
  if (set.has(member) === isIn) return set;
  const next = new Set(set);
  if (isIn) next.add(member);
  else next.delete(member);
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

/** Adds an entry as the newest of a map that holds at most `most`; the oldest entries are dropped. */
export function remember<K, V>(memory: Map<K, V>, key: K, value: V, most: number): void {
  memory.delete(key);
  memory.set(key, value);
  for (const oldest of memory.keys()) {
    if (memory.size <= most) return;
    memory.delete(oldest);
  }
}
