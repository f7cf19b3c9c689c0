/*
 * Draws the emoji search box, a text field with a clear button. The text lives with the caller:
 * typing and clearing both go out through `onChange`, and the field shows whatever comes back as
 * `value`.
 */
import { Pressable, StyleSheet, TextInput, View } from 'react-native';
import { HitArea } from '../../HitArea';
import { Icon } from '../../Icon';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import { keepsFieldFocus } from '../composer/BarScroller';

interface EmojiSearchFieldProps {
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly autoFocus?: boolean;
  /** The keyboard's action key leaves the field focused. */
  readonly staysFocused?: boolean;
  readonly testID?: string;
}

/**
 * The clear button exists only while there is text, and sends an empty string. It spreads
 * `keepsFieldFocus`, so a mouse press on it does not take the focus from the field and typing can
 * go on.
 */
export function EmojiSearchField({
  value,
  onChange,
  autoFocus = false,
  staysFocused = false,
  testID,
}: EmojiSearchFieldProps) {
  return (
    <View style={styles.field}>
      <Icon name="search" size={iconSize.sm} color={colors.textFaint} />
      <TextInput
        value={value}
        onChangeText={onChange}
        placeholder="Search emoji"
        aria-label="Search emoji"
        placeholderTextColor={colors.placeholder}
        autoFocus={autoFocus}
        autoCorrect={false}
        autoCapitalize="none"
        enterKeyHint="search"
        blurOnSubmit={!staysFocused}
        disableFullscreenUI
        testID={testID}
        style={styles.input}
      />
      {value !== '' && (
        <Pressable role="button" aria-label="Clear search" onPress={() => onChange('')} {...keepsFieldFocus}>
          <HitArea x={10} y={10} />
          <Icon name="close" size={iconSize.sm} color={colors.textFaint} />
        </Pressable>
      )}
    </View>
  );
}

/**
 * A `minWidth` of 0 lets the input shrink inside the row on the web, and an outline width of 0
 * hides the browser's focus ring.
 */
const styles = StyleSheet.create({
  field: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    height: 40,
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  input: {
    flex: 1,
    minWidth: 0,
    height: 40,
    color: colors.text,
    fontSize: typeScale.title,
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
});
