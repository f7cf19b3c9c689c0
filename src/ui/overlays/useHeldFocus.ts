import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import type { View } from 'react-native';
import { focused, holdFocus } from '../../platform/focus';

/** For the root of a view that lies over others: the keyboard starts there, and goes back when it closes. */
export function useHeldFocus({ closed }: { readonly closed: boolean }): RefObject<View | null> {
  const root = useRef<View>(null);
  const [before] = useState(focused);
  useLayoutEffect(() => holdFocus(root.current, { closed, before }), [closed, before]);
  return root;
}
