import { type Ref, useState } from 'react';
import type { TextInput, TextInputProps } from 'react-native';
import { createStyles } from '../createStyles';
import { colors, radius, space, touch, typeScale } from '../theme';
import { PrivateInput } from './PrivateInput';

type TextEntryProps = Omit<TextInputProps, 'onFocus' | 'onBlur'> & { readonly ref?: Ref<TextInput> };

/** A text field with a border, for cards and sheets. */
export function TextEntry({ style, ...input }: TextEntryProps) {
  const [focused, setFocused] = useState(false);
  return (
    <PrivateInput
      placeholderTextColor={colors.placeholder}
      disableFullscreenUI
      {...input}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      style={[styles.entry, focused && styles.focused, style]}
    />
  );
}

const styles = createStyles({
  entry: {
    minWidth: 0,
    minHeight: touch.min,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.bgInput,
    color: colors.text,
    // Some browsers zoom in on a focused field with smaller text.
    fontSize: typeScale.titleLg,
    // The border shows the focus instead.
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
  focused: { borderColor: colors.accentText },
});
