import { Pressable, StyleSheet } from 'react-native';
import { HitArea } from '../HitArea';
import { Icon, type IconName } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, radius, touch, typeScale } from '../theme';

interface PillProps {
  readonly label: string;
  /** What a screen reader says. */
  readonly spoken: string;
  readonly icon?: IconName;
  readonly accent?: boolean;
  readonly disabled?: boolean;
  readonly expanded?: boolean;
  readonly onPress: () => void;
}

const HEIGHT = 40;

/** A small button of a card or a row. */
export function Pill({
  label,
  spoken,
  icon,
  accent = false,
  disabled = false,
  expanded,
  onPress,
}: PillProps) {
  const color = accent ? colors.onAccent : colors.text;
  return (
    <Pressable
      role="button"
      aria-label={spoken}
      aria-disabled={disabled}
      aria-expanded={expanded}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.pill,
        accent && styles.accent,
        disabled ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      <HitArea y={(touch.min - HEIGHT) / 2} />
      {icon && <Icon name={icon} size={iconSize.sm} color={color} />}
      <Text numberOfLines={1} style={[styles.label, { color }]}>
        {label}
      </Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  pill: {
    height: HEIGHT,
    flexShrink: 0,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    paddingHorizontal: 14,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  accent: { backgroundColor: colors.accent },
  disabled: { opacity: 0.4 },
  pressed: { opacity: 0.65 },
  label: { fontSize: typeScale.bodyLg, fontWeight: '600' },
});
