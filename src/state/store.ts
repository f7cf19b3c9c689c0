import { Signal, type Source } from './signal';

/** What everybody reads who shows or follows something, a component by `useStore`. */
export interface Readable<T> {
  /** The very same value until something has really changed. */
  get(): T;
  /** The listener runs after each change, or once after a batch of them; gives back the way out. */
  subscribe(listener: () => void): () => void;
}

/** One value. */
export interface Store<T> extends Readable<T> {
  set(next: T): void;
}

export function createStore<T>(value: T, same: (a: T, b: T) => boolean = Object.is): Store<T> {
  const signal = new Signal();
  return {
    get: () => value,
    set(next) {
      if (same(value, next)) return;
      value = next;
      signal.changed();
    },
    subscribe: signal.subscribe,
  };
}

/** A record whose fields change one by one. */
export interface FieldStore<S extends object> extends Source, Readable<Readonly<S>> {
  /** The fields as they are now: a live view, to be changed through `set` alone. */
  readonly state: Readonly<S>;
  /** Takes new values. What is the very same as before changes nothing, nor does what a frame left out. */
  set(patch: Partial<S>): void;
  /** Puts every field back to its first value. */
  reset(): void;
}

/** `signal`: its own, where other things change along with the fields. */
export function createFieldStore<S extends object>(initial: S, signal = new Signal()): FieldStore<S> {
  const state = { ...initial };

  function set(patch: Partial<S>): void {
    let differs = false;
    for (const key in patch) {
      if (patch[key] === undefined || Object.is(state[key], patch[key])) continue;
      state[key] = patch[key] as S[typeof key];
      differs = true;
    }
    if (differs) signal.changed();
  }

  return {
    ...apiOf(signal, {}, () => state),
    state,
    set,
    reset: () => set(initial),
    get version() {
      return signal.version;
    },
  };
}

/** Changes some fields of the record that a store holds. */
export const patch = <T extends object>(store: Store<T>, fields: Partial<T>): void =>
  store.set({ ...store.get(), ...fields });

type Joined<P> = P extends readonly [() => infer F, ...infer Rest] ? F & Joined<Rest> : object;

/** Actions and fields as one object for the screens. It is put together when somebody reads it. */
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
      // Copied whole and written over: an object of so many fields joined anew takes a hundred times as long.
      built = { ...built };
      for (const read of fields) Object.assign(built, read());
      builtAt = source.version;
      return built as A & Joined<P>;
    },
    subscribe: source.subscribe,
  };
}
