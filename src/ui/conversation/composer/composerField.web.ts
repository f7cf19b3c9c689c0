import type { ViewStyle } from 'react-native';

/** A browser's text field keeps its height unless told to grow with its text. */
export const growsWithText = { fieldSizing: 'content' } as ViewStyle;

interface KeyPress {
  readonly key: string;
  readonly shiftKey: boolean;
  readonly nativeEvent: { readonly isComposing: boolean };
  preventDefault(): void;
}

// The keys on glass have no Shift+Enter, so there Enter begins a new line and the button sends.
const hasKeyboard = !matchMedia('(pointer: coarse)').matches;

export const onEnter = (send: () => void): object =>
  hasKeyboard
    ? {
        enterKeyHint: 'send',
        onKeyPress: (event: KeyPress) => {
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
          event.preventDefault();
          send();
        },
      }
    : { enterKeyHint: 'enter' };
