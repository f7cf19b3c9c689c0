// Maps that many frames change and many screens read. They change in place as long as nobody has read them; a snapshot
// that was handed out never changes.
import type { Signal } from './signal';

export class LiveMap<K, V> {
  private map = new Map<K, V>();
  private isRead = false;

  constructor(protected readonly signal: Pick<Signal, 'changed'>) {}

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
    this.isRead = true;
    return this.map;
  }

  set(key: K, value: V): void {
    if (Object.is(this.map.get(key), value) && this.map.has(key)) return;
    this.own().set(key, value);
    this.signal.changed();
  }

  delete(key: K): void {
    if (!this.map.has(key)) return;
    this.own().delete(key);
    this.signal.changed();
  }

  clear(): void {
    if (this.map.size > 0) this.replace(new Map());
  }

  /** Replaces the whole content; the current snapshot changes nothing. */
  replace(next: ReadonlyMap<K, V>): void {
    if (next === this.map) return;
    this.map = new Map(next);
    this.isRead = false;
    this.signal.changed();
  }

  keep(isKept: (key: K) => boolean): void {
    for (const key of [...this.map.keys()]) if (!isKept(key)) this.delete(key);
  }

  private own(): Map<K, V> {
    if (this.isRead) this.map = new Map(this.map);
    this.isRead = false;
    return this.map;
  }
}

/** Maps within a map, such as who has read how far in each conversation. */
export class LiveMaps<K, I, V> extends LiveMap<K, ReadonlyMap<I, V>> {
  /** The inner maps that nobody has read yet. */
  private unread = new Set<unknown>();

  override get snapshot(): ReadonlyMap<K, ReadonlyMap<I, V>> {
    this.unread.clear();
    return super.snapshot;
  }

  /** One of the inner maps for readers; like a snapshot, it never changes. */
  look(key: K): ReadonlyMap<I, V> | undefined {
    const held = this.get(key);
    this.unread.delete(held);
    return held;
  }

  setIn(key: K, inner: I, value: V): void {
    const held = this.get(key) as Map<I, V> | undefined;
    if (held?.has(inner) && Object.is(held.get(inner), value)) return;
    if (held && this.unread.has(held)) {
      held.set(inner, value);
      this.signal.changed();
      return;
    }
    const next = new Map(held).set(inner, value);
    this.unread.add(next);
    this.set(key, next);
  }
}

/** A value worked out from others: the same object again for the same inputs. */
export function derived<I extends readonly unknown[], O>(compute: (...inputs: I) => O): (...inputs: I) => O {
  let last: { readonly inputs: I; readonly output: O } | undefined;
  return (...inputs) => {
    if (!last || inputs.some((input, i) => !Object.is(input, last?.inputs[i]))) {
      last = { inputs, output: compute(...inputs) };
    }
    return last.output;
  };
}
