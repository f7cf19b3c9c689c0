// Properties and styles that a browser needs and React Native's types do not know.
import type { ViewStyle } from 'react-native';
import { readsFromTheRight } from '../vocabulary/text';

const isTouched = matchMedia('(pointer: coarse)').matches;

/** Keys to press rather than keys on the glass, which would cover half of the screen. */
export const hasKeyboard = !isTouched;

/** A finger that rests here does something, where the browser would select a word. */
export const heldByFinger = (isTouched ? { userSelect: 'none' } : null) as ViewStyle | null;

/** A browser's text field keeps its height unless told to grow with its text. */
export const growsWithText = { fieldSizing: 'content' } as ViewStyle;

/** For such a field while it is empty: it would grow with a long placeholder too. */
export const onOneLine = { whiteSpace: 'nowrap', textOverflow: 'ellipsis', overflow: 'hidden' } as ViewStyle;

/**
 * With each key, the browser finds out anew which way every paragraph of a field runs: most of the work in a long
 * text. It is spared where none runs from right to left.
 */
export const inItsDirection = (text: string): ViewStyle | null =>
  readsFromTheRight(text) ? null : ({ unicodeBidi: 'isolate' } as ViewStyle);

/** Breaks no word: in a row that wraps, what has no room goes to the next line. */
export const asWideAsWords = { minWidth: 'min-content' } as unknown as ViewStyle;

/** For a name or an address within a line: neither turns the other around, whatever they are written in. */
export const inOwnDirection: object = { dir: 'auto' };

/** Keeps its place, but is out of reach for eyes, fingers, keys and screen readers. */
export const unseenInPlace = { visibility: 'hidden' } as ViewStyle;

interface KeyPress {
  readonly key: string;
  readonly repeat?: boolean;
  preventDefault(): void;
}

/** Has a screen reader add the text of that element to what it says of this one. */
export function describedBy(id: string | false | undefined): object {
  return id ? { 'aria-describedby': id } : {};
}

/** Switches and radio buttons answer the space bar, for which react-native-web only listens on buttons. */
export function pressOnSpace(press: (() => void) | undefined): object {
  if (!press) return {};
  return {
    onKeyDown: (event: KeyPress) => {
      if (event.key !== ' ') return;
      event.preventDefault();
      if (!event.repeat) press();
    },
  };
}

/** For what is pressed beside a text field: the field keeps the focus, and with it the keyboard. */
export const keepsFieldFocus: object = {
  onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
};

/** For what is pressed by its content alone, and so is no button to the browser. */
export function pressOnEnter(press: () => void): object {
  return {
    onKeyDown: (event: KeyPress & { readonly target: unknown; readonly currentTarget: unknown }) => {
      if (event.key !== 'Enter' || event.repeat || event.target !== event.currentTarget) return;
      event.preventDefault();
      press();
    },
  };
}

/** Told of the finger as it comes down: a quick tap is no press at all where there is no `onPress`. */
export const pressedAtOnce: object = { delayPressIn: 0 };

/** The right mouse button and the menu key do what a long press does; on selected text the menu is the browser's. */
export function pressOnMenuKey(press: (() => void) | undefined): object {
  if (!press) return {};
  return {
    onContextMenu: (event: { readonly defaultPrevented: boolean; preventDefault(): void }) => {
      if (event.defaultPrevented || getSelection()?.isCollapsed === false) return;
      event.preventDefault();
      press();
    },
  };
}
