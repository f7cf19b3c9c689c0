/** One value that screens watch: the reader gives the very same value until it really changes. */
export type Store<T> = {
  get(): T;
  set(next: T): void;
  /** The listener runs at once on each change, in the order of subscribing; gives back the way out. */
  subscribe(listener: () => void): () => void;
};

export function createStore<T>(value: T, same: (a: T, b: T) => boolean = Object.is): Store<T> {
  // A record a subscription, so that the same function may listen twice and leave one at a time.
  const listeners = new Set<{ readonly call: () => void }>();
  return {
    get: () => value,
    set(next) {
      if (same(value, next)) return;
      value = next;
      // A copy, since a listener may leave or join; one that left meanwhile is not called any more.
      for (const listener of [...listeners]) if (listeners.has(listener)) listener.call();
    },
    subscribe(call) {
      const listener = { call };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** Changes some fields of the record that a store holds. */
export const patch = <T extends object>(store: Store<T>, fields: Partial<T>): void =>
  store.set({ ...store.get(), ...fields });
