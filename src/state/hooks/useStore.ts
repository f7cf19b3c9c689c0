import { useSyncExternalStore } from 'react';
import { oncePerPaint } from '../batchedUpdates';
import type { Store } from '../store';

type Readable<T> = Pick<Store<T>, 'get' | 'subscribe'>;

/**
 * What a store holds, or what `select` takes from it: the component draws again only when that changes. So
 * `select` must give what is there (a field, an entry, a plain value), never an object that it has just built.
 */
export function useStore<T>(store: Readable<T>): T;
export function useStore<T, S>(store: Readable<T>, select: (value: T) => S): S;
export function useStore<T, S>(store: Readable<T>, select?: (value: T) => S): T | S {
  // A new function at each render makes React read the store again when a hidden screen returns.
  const read = () => (select ? select(store.get()) : store.get());
  return useSyncExternalStore(oncePerPaint(store.subscribe), read, read);
}
