import { useId } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { describedBy } from '../../browserProps';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';

interface SmallButtonProps {
  readonly label: string;
  readonly onPress: () => void;
  readonly onLongPress?: (() => void) | undefined;
  readonly disabled?: boolean;
  readonly primary?: boolean;
  /** As wide as it is high, for a sign rather than a word. */
  readonly square?: boolean;
  readonly accessibilityLabel?: string;
  readonly accessibilityHint?: string | undefined;
}

export function SmallButton({
  label,
  onPress,
  onLongPress,
  disabled = false,
  primary = false,
  square = false,
  accessibilityLabel,
  accessibilityHint,
}: SmallButtonProps) {
  const hintId = useId();
  return (
    <Pressable
      role="button"
      aria-label={accessibilityLabel}
      aria-disabled={disabled}
      accessibilityHint={accessibilityHint}
      {...describedBy(accessibilityHint && hintId)}
      disabled={disabled}
      onPress={onPress}
      onLongPress={onLongPress}
      style={({ pressed }) => [
        styles.button,
        primary && styles.primary,
        square && styles.square,
        disabled ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      <Text style={[styles.label, primary && styles.primaryLabel]}>{label}</Text>
      {accessibilityHint !== undefined && (
        <Text nativeID={hintId} style={styles.spokenOnly}>
          {accessibilityHint}
        </Text>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    minHeight: touch.min,
    maxWidth: '100%',
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.sm,
    backgroundColor: colors.bgInput,
  },
  primary: { backgroundColor: colors.accent },
  square: { minWidth: touch.min, paddingHorizontal: space.xs },
  disabled: { opacity: 0.45 },
  pressed: { opacity: 0.6 },
  label: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600', textAlign: 'center' },
  primaryLabel: { color: colors.onAccent },
  spokenOnly: { display: 'none' },
});
