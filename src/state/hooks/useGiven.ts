import { useLayoutEffect, useState } from 'react';
import { createStore, type Readable } from '../store';

/** A component's latest value as a store, for code that outlives a render and has to hear of changes. */
export function useGiven<T>(value: T): Readable<T> {
  const [store] = useState(() => createStore(value));
  useLayoutEffect(() => store.set(value), [store, value]);
  return store;
}
