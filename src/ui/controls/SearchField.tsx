import { Pressable, View } from 'react-native';
import { keepsFieldFocus } from '../browserProps';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { colors, iconSize, radius, space, typeScale } from '../theme';
import { HitArea } from './HitArea';
import { PrivateInput } from './PrivateInput';

interface SearchFieldProps {
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly placeholder: string;
  /** Label for screen readers, if it isn't the placeholder. */
  readonly spoken?: string;
  /** Called on the keyboard's search key. */
  readonly onSubmit?: () => void;
  readonly maxLength?: number;
  readonly autoFocus?: boolean;
  /** The search key leaves the focus in the field and the keyboard open. */
  readonly staysFocused?: boolean;
  readonly testID?: string;
}

const HEIGHT = 44;

export const SearchField = ({
  value,
  onChange,
  placeholder,
  spoken = placeholder,
  onSubmit,
  maxLength,
  autoFocus = false,
  staysFocused = false,
  testID,
}: SearchFieldProps) => (
  <View style={styles.field}>
    <Icon name="search" size={iconSize.sm} color={colors.textFaint} />
    <PrivateInput
      value={value}
      onChangeText={onChange}
      placeholder={placeholder}
      placeholderTextColor={colors.placeholder}
      aria-label={spoken}
      maxLength={maxLength}
      autoFocus={autoFocus}
      autoCorrect={false}
      autoCapitalize="none"
      enterKeyHint="search"
      onSubmitEditing={onSubmit}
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

const styles = createStyles({
  field: {
    height: HEIGHT,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  input: {
    flex: 1,
    minWidth: 0,
    height: HEIGHT,
    color: colors.text,
    // Some browsers zoom in on a focused field with smaller text.
    fontSize: typeScale.titleLg,
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
});
