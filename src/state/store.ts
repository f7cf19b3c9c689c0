import { Signal, type Source } from './signal';

/** A value that can be read and watched; components do both with `useStore`. */
export interface Readable<T> {
  /** The very same value until something has really changed. */
  get(): T;
  /** The listener runs after each change, or once after a batch. Returns the function that ends this. */
  subscribe(listener: () => void): () => void;
}

export interface Store<T> extends Readable<T>, Source {
  set(next: T): void;
  /** Puts the first value back. */
  reset(): void;
}

export function createStore<T>(first: T, same: (a: T, b: T) => boolean = Object.is): Store<T> {
  const signal = new Signal();
  let value = first;
  const set = (next: T) => {
    if (same(value, next)) return;
    value = next;
    signal.changed();
  };
  return {
    get: () => value,
    set,
    reset: () => set(first),
    subscribe: signal.subscribe,
    get version() {
      return signal.version;
    },
  };
}

/**
 * The record with some fields changed. Fields that are undefined, or the very same as before, change nothing; without
 * any other, the record itself comes back.
 */
export function patched<T extends object>(held: T, fields: Partial<T>): T {
  let next: T | null = null;
  for (const key in fields) {
    const value = fields[key];
    if (value === undefined || Object.is(held[key], value)) continue;
    next ??= { ...held };
    next[key] = value as T[typeof key];
  }
  return next ?? held;
}

/** Whether each field holds the very same value in both records, which must have the same fields. */
export const sameFields = <T extends object>(a: T, b: T): boolean =>
  Object.entries(a).every(([name, value]) => Object.is(value, b[name as keyof T]));

/** Changes fields of the record in a store, by the rules of `patched`. */
export function patch<T extends object>(store: Pick<Store<T>, 'get' | 'set'>, fields: Partial<T>): void {
  const held = store.get();
  const next = patched(held, fields);
  if (next !== held) store.set(next);
}

type Joined<P> = P extends readonly [() => infer F, ...infer Rest] ? F & Joined<Rest> : object;

/** Actions and fields as one object for the screens, put together when somebody reads it after a change. */
export function apiOf<A extends object, P extends readonly (() => object)[]>(
  source: Source,
  actions: A,
  ...fields: P
): Readable<A & Joined<P>> {
  let built = { ...actions };
  let builtAt = -1;
  return {
    get() {
      if (builtAt === source.version) return built as A & Joined<P>;
      // The last object is copied and written over: building one of so many fields anew takes a hundred times as long.
      built = { ...built };
      for (const read of fields) Object.assign(built, read());
      builtAt = source.version;
      return built as A & Joined<P>;
    },
    subscribe: source.subscribe,
  };
}
