// Maps that many frames change and many screens read: changing one entry costs the same however large
// the map is, and what a reader was given stays as it was.
import { GrowingList } from '../vocabulary/growingList';
import { VersionedMap } from '../vocabulary/versionedMap';
import { Signal } from './store';

/** What the live maps of one synchroniser share: who listens, and whether anything is new. */
export class Live extends Signal {}

export class LiveMap<K, V> {
  private map = VersionedMap.of<K, V>();
  /** Renewed with each reading: what belongs to it has been shown to nobody, and may change in place. */
  protected unread: object = {};

  constructor(protected readonly live: Live) {}

  get size(): number {
    return this.map.size;
  }

  get(key: K): V | undefined {
    return this.map.get(key);
  }

  has(key: K): boolean {
    return this.map.has(key);
  }

  keys(): IterableIterator<K> {
    return this.map.keys();
  }

  entries(): IterableIterator<[K, V]> {
    return this.map.entries();
  }

  /** The map for readers: the very same object until something changes. */
  get snapshot(): ReadonlyMap<K, V> {
    this.unread = {};
    return this.map;
  }

  set(key: K, value: V): void {
    this.take(this.map.changed(key, value, this.unread));
  }

  delete(key: K): void {
    if (this.map.has(key)) this.take(this.map.without(key));
  }

  clear(): void {
    if (this.map.size) this.take(VersionedMap.of());
  }

  /** Takes over a whole new content; the same object that was read changes nothing. */
  replace(next: ReadonlyMap<K, V>): void {
    if (next !== this.map) this.take(VersionedMap.of(next));
  }

  keep(isKept: (key: K) => boolean): void {
    for (const key of [...this.map.keys()]) if (!isKept(key)) this.delete(key);
  }

  private take(next: VersionedMap<K, V> | null): void {
    if (!next) return;
    this.map = next;
    this.live.changed();
  }
}

/** Maps within a map, such as who has read how far in each conversation. */
export class LiveMaps<K, I, V> extends LiveMap<K, ReadonlyMap<I, V>> {
  setIn(key: K, inner: I, value: V): void {
    const held = this.get(key);
    const next = VersionedMap.of(held).changed(inner, value, this.unread);
    if (next === held) this.live.changed();
    else if (next) this.set(key, next);
  }
}

/** Lists that mostly grow at their end. */
export class LiveLists<K, T> extends LiveMap<K, GrowingList<T>> {
  /** The list as it is at this moment, for a look that ends before the next change. */
  now(key: K): readonly T[] | undefined {
    return this.get(key)?.shared;
  }

  /** Takes the array over; the one that `now` gave changes nothing. */
  setAll(key: K, items: readonly T[]): void {
    if (items !== this.now(key)) this.set(key, new GrowingList(items, this.unread));
  }

  append(key: K, item: T): void {
    const held = this.get(key);
    const next = held?.with(item, this.unread) ?? new GrowingList([item], this.unread);
    if (next === held) this.live.changed();
    else this.set(key, next);
  }

  *lists(): Generator<readonly [K, readonly T[]]> {
    for (const [key, list] of this.entries()) yield [key, list.shared];
  }
}

/** A value worked out from another: the same object again for the same input. */
export function derived<I, O>(compute: (input: I) => O): (input: I) => O {
  let last: { input: I; output: O } | undefined;
  return (input) => {
    if (!last || last.input !== input) last = { input, output: compute(input) };
    return last.output;
  };
}

/** Fields and actions as one object for the screens, the same object until something changes. */
export function liveApi<F extends object, A extends object>(
  sources: readonly { readonly version: number }[],
  fields: () => F,
  actions: A,
): () => Readonly<F> & A {
  let built: (F & A) | undefined;
  let builtAt = -1;
  return () => {
    // Versions only rise, so their sum tells every change.
    const version = sources.reduce((sum, source) => sum + source.version, 0);
    if (!built || version !== builtAt) {
      // Copying an object that has all the keys is many times faster than joining two of them.
      built = built ? Object.assign({ ...built }, fields()) : { ...actions, ...fields() };
      builtAt = version;
    }
    return built;
  };
}
