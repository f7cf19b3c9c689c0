// Conversations take the place of the list that they were opened from. Who comes back finds the list where it was,
// and the keyboard at the row that it opened.
import { createContext, use, useLayoutEffect, useRef, useState } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent, ScrollView } from 'react-native';
import { focusedId, restoreFocus } from '../../platform/focus';

export interface KeptPlace {
  readonly scrolled: number;
  /** The `nativeID` of a row's button. */
  readonly focused?: string;
}

/** By the list's name. Whoever provides it decides how long the places hold. */
export const KeptPlaces = createContext<Map<string, KeptPlace> | null>(null);

/** Props for the list, and how far down it starts. */
export function useKeptPlace(name: string) {
  const places = use(KeptPlaces);
  const list = useRef<ScrollView>(null);
  const [start] = useState(() => places?.get(name) ?? { scrolled: 0 });
  const scrolled = useRef(start.scrolled);
  useLayoutEffect(() => {
    // A list that only slept has been elsewhere since it was made.
    const last = places?.get(name) ?? start;
    if (last.scrolled > 0) list.current?.scrollTo({ y: last.scrolled, animated: false });
    if (last.focused) restoreFocus(last.focused);
    return () => void places?.set(name, { scrolled: scrolled.current, focused: focusedId() });
  }, [places, name, start]);
  return {
    ref: list,
    startsAt: start.scrolled,
    scrollEventThrottle: 1,
    onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) {
      scrolled.current = nativeEvent.contentOffset.y;
    },
  };
}
