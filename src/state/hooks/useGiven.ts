import { useLayoutEffect, useState } from 'react';
import { createStore, type Readable } from '../store';

/** What a component was last given, for what outlives its drawings and has to hear of changes. */
export function useGiven<T>(value: T): Readable<T> {
  const [store] = useState(() => createStore(value));
  useLayoutEffect(() => store.set(value), [store, value]);
  return store;
}
