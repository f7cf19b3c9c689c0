import { hasKeyboard } from '../../browserProps';

interface KeyPress {
  readonly key: string;
  readonly shiftKey: boolean;
  readonly nativeEvent: { readonly isComposing: boolean };
  preventDefault(): void;
}

/** What a key does to the composer; false leaves the press to the field. */
interface FieldKeys {
  readonly Enter: () => boolean;
  readonly Escape: () => boolean;
  readonly Tab: () => boolean;
  readonly ArrowUp: () => boolean;
  readonly ArrowDown: () => boolean;
}

// The keys on glass have no Shift+Enter, so there Enter begins a new line and the button sends.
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
