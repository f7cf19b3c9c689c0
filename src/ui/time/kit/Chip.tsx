import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { pressOnSpace } from '../../browserProps';
import { HitArea } from '../../controls/HitArea';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';

const SHORTER_BY = 8;

interface ChipProps {
  readonly label: string;
  readonly on: boolean;
  readonly onPress: () => void;
  readonly disabled?: boolean;
  readonly accessibilityLabel?: string;
}

/** One choice of several; it stands in a `ChipGroup`. */
export function Chip({ label, on, onPress, disabled = false, accessibilityLabel }: ChipProps) {
  return (
    <Pressable
      role="radio"
      aria-label={accessibilityLabel}
      aria-checked={on}
      aria-disabled={disabled}
      disabled={disabled}
      {...pressOnSpace(disabled ? undefined : onPress)}
      onPress={onPress}
      style={({ pressed }) => [
        styles.chip,
        on && styles.on,
        !on && disabled && styles.disabled,
        !on && !disabled && pressed && styles.pressed,
      ]}
    >
      <HitArea y={SHORTER_BY / 2} />
      <Text style={[styles.label, on && styles.labelOn]}>{label}</Text>
    </Pressable>
  );
}

interface ChipGroupProps {
  /** Shown above the choices, and spoken as their name. */
  readonly label: string;
  /** Spoken in place of the label. */
  readonly spoken?: string;
  readonly children: ReactNode;
}

export const ChipGroup = ({ label, spoken = label, children }: ChipGroupProps) => (
  <View style={styles.group}>
    {label !== '' && <FieldLabel>{label}</FieldLabel>}
    <View role="radiogroup" aria-label={spoken} style={styles.chips}>
      {children}
    </View>
  </View>
);

/** Names the field that follows. */
export const FieldLabel = ({ children }: { readonly children: string }) => (
  <Text style={styles.fieldLabel}>{children}</Text>
);

const styles = StyleSheet.create({
  group: { gap: space.sm },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  chip: {
    minHeight: touch.min - SHORTER_BY,
    maxWidth: '100%',
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: space.md,
    // Around a label of two lines.
    paddingVertical: space.xs,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  on: { backgroundColor: colors.accent },
  disabled: { opacity: 0.45 },
  pressed: { opacity: 0.6 },
  label: { color: colors.text, fontSize: typeScale.bodyLg },
  labelOn: { color: colors.onAccent, fontWeight: '700' },
  fieldLabel: { color: colors.textDim, fontSize: typeScale.body, fontWeight: '600' },
});
