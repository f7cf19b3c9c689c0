// A list is unmounted while a conversation opened from it is shown. This restores its scroll position, and the focus on
// the row that opened the conversation.
import { createContext, use, useLayoutEffect, useRef, useState } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent, ScrollView } from 'react-native';
import { focusedId, restoreFocus } from '../../platform/input/focus';

export interface KeptPlace {
  readonly scrolled: number;
  /** `nativeID` of the row's button that had the focus. */
  readonly focused?: string;
}

/** Kept places by the name of the list. They last as long as the provider's map. */
export const KeptPlaces = createContext<Map<string, KeptPlace> | null>(null);

/** Props for the list, and `scrolled`: its scroll position. */
export function useKeptPlace(name: string) {
  const places = use(KeptPlaces);
  const list = useRef<ScrollView>(null);
  const [start] = useState(() => places?.get(name) ?? { scrolled: 0 });
  const scrolled = useRef(start.scrolled);
  useLayoutEffect(() => {
    // A list that was only hidden may have been scrolled since it was mounted.
    const last = places?.get(name) ?? start;
    if (last.scrolled > 0) list.current?.scrollTo({ y: last.scrolled, animated: false });
    if (last.focused) restoreFocus(last.focused);
    return () => void places?.set(name, { scrolled: scrolled.current, focused: focusedId() });
  }, [places, name, start]);
  return {
    ref: list,
    scrolled,
    scrollEventThrottle: 1,
    onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) {
      // The last event of all may come when the list is hidden already, and says 0.
      if (nativeEvent.layoutMeasurement.height > 0) scrolled.current = nativeEvent.contentOffset.y;
    },
  };
}
