// Conversations take the place of the list that they were opened from. Who comes back finds the list where it was,
// and the keyboard at the row that it opened.
import { createContext, use, useLayoutEffect, useRef, useState } from 'react';
import { Dimensions, type NativeScrollEvent, type NativeSyntheticEvent } from 'react-native';
import { focusedId, restoreFocus } from '../../platform/focus';

export interface KeptPlace {
  readonly scrolled: number;
  /** The `nativeID` of a row's button. */
  readonly focused?: string;
}

/** By the list's name. Whoever provides it decides how long the places hold. */
export const KeptPlaces = createContext<Map<string, KeptPlace> | null>(null);

interface Scrolls {
  getScrollResponder(): unknown;
}

/** The lowest rows. */
const ROW = 40;
/** So many rows are drawn at once in half a second, even on a slow phone. */
const MOST_ROWS = 150;

/** With fewer there would be nothing yet to scroll to. */
const rowsDownTo = (scrolled: number) =>
  Math.min(Math.ceil((scrolled + Dimensions.get('window').height) / ROW), MOST_ROWS);

/** Props for the list. `rows`: how many it draws at first, when it starts at its top. */
export function useKeptPlace<List extends Scrolls>(name: string, rows = 0) {
  const places = use(KeptPlaces);
  const list = useRef<List>(null);
  const [start] = useState(() => places?.get(name) ?? { scrolled: 0 });
  const scrolled = useRef(start.scrolled);
  useLayoutEffect(() => {
    const scroller = list.current?.getScrollResponder() as { scrollTo(to: object): void } | undefined;
    // A list that only slept has been elsewhere since it was made.
    const last = places?.get(name) ?? start;
    if (last.scrolled > 0) scroller?.scrollTo({ y: last.scrolled, animated: false });
    if (last.focused) restoreFocus(last.focused);
    return () => void places?.set(name, { scrolled: scrolled.current, focused: focusedId() });
  }, [places, name, start]);
  return {
    ref: list,
    // A plain scroller has no use for it.
    initialNumToRender: start.scrolled > 0 ? rowsDownTo(start.scrolled) : rows,
    scrollEventThrottle: 1,
    onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) {
      scrolled.current = nativeEvent.contentOffset.y;
    },
  };
}
