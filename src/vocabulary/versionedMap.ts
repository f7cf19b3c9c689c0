const ABSENT = Symbol('absent');

interface Undo<K, V> {
  readonly key: K;
  readonly before: V | typeof ABSENT;
  readonly newer: VersionedMap<K, V>;
}

/**
 * An immutable map that changes as fast as a mutable one, however large it is. Only the newest version
 * holds the entries; an older one knows what to take back, and works itself out when somebody still reads it.
 */
export class VersionedMap<K, V> implements ReadonlyMap<K, V> {
  private undo: Undo<K, V> | null = null;
  private owner: object | null = null;

  private constructor(
    private entriesHeld: Map<K, V> | null,
    /** How many older versions may hang on this one. */
    private readonly age: number,
  ) {}

  static of<K, V>(entries: Iterable<readonly [K, V]> = []): VersionedMap<K, V> {
    return entries instanceof VersionedMap ? entries : new VersionedMap(new Map(entries), 0);
  }

  with(key: K, value: V): VersionedMap<K, V> {
    const map = this.map;
    const before = map.get(key);
    const isNew = before === undefined && !map.has(key);
    if (!isNew && Object.is(before, value)) return this;
    // A whole copy now and then: who keeps an old version must not keep every change since.
    if (this.age > map.size + 32) return new VersionedMap(new Map(map).set(key, value), 0);
    const newer = new VersionedMap(map.set(key, value), this.age + 1);
    this.undo = { key, before: isNew ? ABSENT : (before as V), newer };
    this.entriesHeld = null;
    return newer;
  }

  /**
   * As `with`, but changes this very version when it belongs to `owner`, who then has shown it to nobody.
   * Null when it is no news.
   */
  changed(key: K, value: V, owner: object): VersionedMap<K, V> | null {
    if (this.owner !== owner) {
      const next = this.with(key, value);
      // No older version hangs on a whole copy.
      if (next.age === 0 && next !== this) next.owner = owner;
      return next === this ? null : next;
    }
    const { map } = this;
    if (Object.is(map.get(key), value) && map.has(key)) return null;
    map.set(key, value);
    return this;
  }

  without(key: K): VersionedMap<K, V> {
    if (!this.has(key)) return this;
    // Copied whole, since taking a removal back would put the entry at the end.
    const rest = new Map(this.map);
    rest.delete(key);
    return new VersionedMap(rest, 0);
  }

  private get map(): Map<K, V> {
    return this.entriesHeld ?? this.restore();
  }

  private restore(): Map<K, V> {
    const undone: Undo<K, V>[] = [];
    let version: VersionedMap<K, V> = this;
    while (version.undo) {
      undone.push(version.undo);
      version = version.undo.newer;
    }
    const map = new Map(version.entriesHeld);
    for (const { key, before } of undone.reverse()) {
      if (before === ABSENT) map.delete(key);
      else map.set(key, before);
    }
    this.entriesHeld = map;
    this.undo = null;
    return map;
  }

  get size(): number {
    return this.map.size;
  }
  get(key: K): V | undefined {
    return this.map.get(key);
  }
  has(key: K): boolean {
    return this.map.has(key);
  }
  keys() {
    return this.map.keys();
  }
  values() {
    return this.map.values();
  }
  entries() {
    return this.map.entries();
  }
  [Symbol.iterator]() {
    return this.map.entries();
  }
  forEach(callback: (value: V, key: K, map: ReadonlyMap<K, V>) => void): void {
    for (const [key, value] of this.map) callback(value, key, this);
  }
}
