import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import type { View } from 'react-native';
import { focused, holdFocus } from '../../platform/input/focus';

/**
 * Ref for the root of a view above others: the focus moves into it, and back when it closes. `closed`: Tab doesn't
 * leave it either.
 */
export function useHeldFocus({ closed }: { readonly closed: boolean }): RefObject<View | null> {
  const root = useRef<View>(null);
  const [before] = useState(focused);
  useLayoutEffect(() => holdFocus(root.current, { closed, before }), [closed, before]);
  return root;
}
