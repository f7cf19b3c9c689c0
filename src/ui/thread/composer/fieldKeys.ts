import { hasKeyboard } from '../../browserProps';

interface KeyPress {
  readonly key: string;
  readonly shiftKey: boolean;
  readonly nativeEvent: { readonly isComposing: boolean };
  preventDefault(): void;
}

/** What each key does in the composer. A function that returns false leaves the key to the text field. */
interface FieldKeys {
  readonly Enter: () => boolean;
  readonly Escape: () => boolean;
  readonly Tab: () => boolean;
  readonly ArrowUp: () => boolean;
  readonly ArrowDown: () => boolean;
}

// On-screen keyboards have no Shift+Enter, so there Enter begins a new line, and only the button sends.
export const fieldKeys = (keys: FieldKeys): object =>
  hasKeyboard
    ? {
        enterKeyHint: 'send',
        onKeyPress: (event: KeyPress) => {
          const { key, shiftKey, nativeEvent } = event;
          if (shiftKey || nativeEvent.isComposing) return;
          if (Object.hasOwn(keys, key) && keys[key as keyof FieldKeys]()) event.preventDefault();
        },
      }
    : { enterKeyHint: 'enter' };
