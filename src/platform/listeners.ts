import { attempt } from './faults';

export interface Listeners<T> {
  /** Gives the function that stops it. */
  add(listener: (value: T) => void): () => void;
  /** Calls each; one that fails never keeps the news from the next. */
  call(value: T): void;
  readonly size: number;
}

export function createListeners<T>(): Listeners<T> {
  // One entry for each subscription: the same function may listen twice and stop once.
  const entries = new Set<{ listener: (value: T) => void }>();
  return {
    add(listener) {
      const entry = { listener };
      entries.add(entry);
      return () => {
        entries.delete(entry);
      };
    },
    call(value) {
      for (const entry of [...entries]) {
        if (entries.has(entry)) attempt('[platform] a listener failed', () => entry.listener(value));
      }
    },
    get size() {
      return entries.size;
    },
  };
}
