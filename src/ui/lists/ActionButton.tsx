import { Pressable, StyleSheet } from 'react-native';
import { Text } from '../Text';
import { colors, radius, space, touch, typeScale } from '../theme';

interface ActionButtonProps {
  readonly label: string;
  /** What a screen reader says, where the label alone says too little. */
  readonly spoken?: string;
  /** Text alone, beside the button that matters. */
  readonly quiet?: boolean;
  readonly disabled?: boolean;
  readonly onPress?: () => void;
}

/** A button as wide as its label, in an empty list or a small sheet. */
export const ActionButton = ({
  label,
  spoken,
  quiet = false,
  disabled = false,
  onPress,
}: ActionButtonProps) => (
  <Pressable
    role="button"
    aria-label={spoken}
    aria-disabled={disabled}
    disabled={disabled}
    onPress={onPress}
    style={({ pressed }) => [
      styles.button,
      quiet ? pressed && styles.quietHeld : styles.primary,
      disabled ? styles.disabled : pressed && !quiet && styles.primaryHeld,
    ]}
  >
    <Text numberOfLines={1} style={[styles.label, quiet && styles.quietLabel]}>
      {label}
    </Text>
  </Pressable>
);

const styles = StyleSheet.create({
  button: {
    minHeight: touch.min,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.sm,
  },
  primary: { paddingHorizontal: space.xl, backgroundColor: colors.accent },
  primaryHeld: { backgroundColor: colors.accentDeep },
  quietHeld: { backgroundColor: colors.bgElevated },
  disabled: { opacity: 0.4 },
  label: { color: colors.onAccent, fontSize: typeScale.title, fontWeight: '700' },
  quietLabel: { color: colors.text, fontWeight: '600' },
});
