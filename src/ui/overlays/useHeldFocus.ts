import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { View } from 'react-native';
import { holdFocus } from '../../platform/focus';

/** For the root of a view that lies over others: the keyboard starts there, and goes back when it closes. */
export function useHeldFocus({ closed }: { readonly closed: boolean }): RefObject<View | null> {
  const root = useRef<View>(null);
  useLayoutEffect(() => holdFocus(root.current, { closed }), [closed]);
  return root;
}
