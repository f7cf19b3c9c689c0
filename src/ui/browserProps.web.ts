// Properties and styles that the browser needs and that React Native's types don't have.
import type { MeasureLayoutOnSuccessCallback, View, ViewStyle } from 'react-native';
import { readsFromTheRight } from '../vocabulary/text';
import { createStyles } from './createStyles';

/** What react-native-web takes, and the types of React Native 0.71 lack. */
declare module 'react-native' {
  interface ViewProps {
    tabIndex?: 0 | -1;
  }
  interface TextInputProps {
    enterKeyHint?: 'done' | 'enter' | 'go' | 'next' | 'previous' | 'search' | 'send';
  }
  interface ViewStyle {
    boxShadow?: string;
    cursor?: 'auto' | 'pointer';
    outlineOffset?: number;
    outlineStyle?: 'solid';
    outlineWidth?: number;
  }
  interface TextStyle {
    userSelect?: 'none' | 'text';
  }
  interface NativeMethods {
    measureLayout(ancestor: View, onSuccess: MeasureLayoutOnSuccessCallback): void;
  }
}

// Registered styles get the older names by which Safari knows some properties; plain objects don't.
const styles = createStyles({ unselectable: { userSelect: 'none' } as ViewStyle });

const isTouched = matchMedia('(pointer: coarse)').matches;

/** Whether a real keyboard can be expected, judged by the pointer. One on the screen would cover half of it. */
export const hasKeyboard = !isTouched;

/** For elements with a long press, during which the browser would select a word. */
export const heldByFinger = isTouched ? styles.unselectable : null;

/** Lets a text field grow with its text; the browser keeps its height otherwise. */
export const growsWithText = { fieldSizing: 'content' } as ViewStyle;

/** For an empty field with `growsWithText`, which would grow with a long placeholder too. */
export const onOneLine = { whiteSpace: 'nowrap', textOverflow: 'ellipsis', overflow: 'hidden' } as ViewStyle;

/**
 * At each key press, the browser determines the direction of every paragraph in a field, which is most of the work in a
 * long text. This style avoids it for text without right-to-left scripts.
 */
export const inItsDirection = (text: string): ViewStyle | null =>
  readsFromTheRight(text) ? null : ({ unicodeBidi: 'isolate' } as ViewStyle);

/** Each paragraph of a text takes its direction from its own first word, not from the first of all. */
export const byParagraph = { unicodeBidi: 'plaintext' } as ViewStyle;

/** Keeps words whole: in a row that wraps, an element without enough room moves to the next line. */
export const asWideAsWords: ViewStyle = { minWidth: 'min-content' };

/** For a name or an address within a line, so that neither changes the other's direction. */
export const inOwnDirection: object = { dir: 'auto' };

/** Keeps an element's place, but hides it from eyes, fingers, keys and screen readers. */
export const unseenInPlace = { visibility: 'hidden' } as ViewStyle;

interface KeyPress {
  readonly key: string;
  readonly repeat?: boolean;
  preventDefault(): void;
}

/** Adds the text of the element `id` to what screen readers say about this one. */
export function describedBy(id: string | false | undefined): object {
  return id ? { 'aria-describedby': id } : {};
}

/** For switches and radio buttons: react-native-web handles the space bar for buttons only. */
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

/** For a button beside a text field: pressing it leaves the focus in the field, which keeps the keyboard open. */
export const keepsFieldFocus: object = {
  onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
};

/** For pressable content without the role of a button, on which the browser ignores Enter. */
export function pressOnEnter(press: () => void): object {
  return {
    onKeyDown: (event: KeyPress & { readonly target: unknown; readonly currentTarget: unknown }) => {
      if (event.key !== 'Enter' || event.repeat || event.target !== event.currentTarget) return;
      event.preventDefault();
      press();
    },
  };
}

/** Calls `onPressIn` as soon as the finger comes down; without `onPress`, a quick tap would go unnoticed otherwise. */
export const pressedAtOnce: object = { delayPressIn: 0 };

/** The right mouse button and the menu key act as a long press. On selected text, the browser's menu opens. */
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
