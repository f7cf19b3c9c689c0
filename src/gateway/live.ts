// Maps that many frames change and few screens read. They change in place, and what a reader was
// given stays as it was: the first change after a reading copies, the ones after it cost nothing more.
import { createStore } from './store';

/** What the live maps of one synchroniser share: who listens, and whether anything is new. */
export class Live {
  private readonly store = createStore({ revision: 0 });

  get version(): number {
    return this.store.version;
  }

  changed(): void {
    this.store.set({ revision: this.store.state.revision + 1 });
  }

  subscribe(listener: () => void): () => void {
    return this.store.subscribe(listener);
  }
}

export class LiveMap<K, V> {
  private map = new Map<K, V>();
  private shared = false;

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
    this.shared = true;
    return this.map;
  }

  set(key: K, value: V): void {
    if (Object.is(this.map.get(key), value) && this.map.has(key)) return;
    this.writable().set(key, value);
    this.live.changed();
  }

  delete(key: K): void {
    if (!this.map.has(key)) return;
    this.writable().delete(key);
    this.live.changed();
  }

  clear(): void {
    if (this.map.size) this.replace(new Map());
  }

  /** Takes over a whole new content; the same object that was read changes nothing. */
  replace(next: ReadonlyMap<K, V>): void {
    if (next === this.map) return;
    this.map = next as Map<K, V>;
    this.shared = true;
    this.live.changed();
  }

  keep(isKept: (key: K) => boolean): void {
    for (const key of [...this.map.keys()]) if (!isKept(key)) this.delete(key);
  }

  private writable(): Map<K, V> {
    if (this.shared) {
      this.map = new Map(this.map);
      this.shared = false;
    }
    return this.map;
  }
}

/** Lists that mostly grow at their end: however long one is, adding to it costs the same. */
export class LiveLists<K, T> extends LiveMap<K, readonly T[]> {
  /** The lists that no reader holds, and so may grow in place. */
  private readonly own = new Set<K>();

  override get snapshot(): ReadonlyMap<K, readonly T[]> {
    this.own.clear();
    return super.snapshot;
  }

  override set(key: K, value: readonly T[]): void {
    this.own.delete(key);
    super.set(key, value);
  }

  append(key: K, item: T): void {
    const list = this.get(key);
    if (list && this.own.has(key)) {
      (list as T[]).push(item);
      this.live.changed();
      return;
    }
    this.set(key, list ? list.concat([item]) : [item]);
    this.own.add(key);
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
