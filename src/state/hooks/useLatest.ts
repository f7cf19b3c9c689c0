import { type RefObject, useInsertionEffect, useRef } from 'react';

/** The value of the last drawn render, for callbacks that outlive theirs. */
export function useLatest<T>(value: T): Readonly<RefObject<T>> {
  const latest = useRef(value);
  // Before the layout effects, so that those of the children already read the new value.
  useInsertionEffect(() => {
    latest.current = value;
  });
  return latest;
}
