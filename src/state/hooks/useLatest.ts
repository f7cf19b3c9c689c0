import { type RefObject, useInsertionEffect, useRef } from 'react';

/** The value of the last committed render, for callbacks that outlive the render that made them. */
export function useLatest<T>(value: T): Readonly<RefObject<T>> {
  const latest = useRef(value);
  // Runs before the layout effects, so that those of the children already read the new value.
  useInsertionEffect(() => {
    latest.current = value;
  });
  return latest;
}
