import { Pressable, StyleSheet } from 'react-native';
import { HitArea } from '../controls/HitArea';
import { Icon, type IconName } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, radius, touch, typeScale } from '../theme';

interface PillProps {
  readonly label: string;
  /** What a screen reader says, where the label alone says too little. */
  readonly spoken?: string;
  readonly icon?: IconName;
  readonly accent?: boolean;
  /** Takes the room that is left in its row, rather than that of its label. */
  readonly wide?: boolean;
  readonly disabled?: boolean;
  readonly expanded?: boolean;
  readonly onPress?: () => void;
}

export const PILL_HEIGHT = 40;

/** A button with an icon, in a card or a row. */
export function Pill({
  label,
  spoken,
  icon,
  accent = false,
  wide = false,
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
        wide && styles.wide,
        disabled ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      <HitArea y={(touch.min - PILL_HEIGHT) / 2} />
      {icon && <Icon name={icon} size={iconSize.sm} color={color} />}
      <Text numberOfLines={1} style={[styles.label, { color }]}>
        {label}
      </Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  pill: {
    height: PILL_HEIGHT,
    flexShrink: 0,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    paddingHorizontal: 14,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  wide: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 0 },
  accent: { backgroundColor: colors.accent },
  disabled: { opacity: 0.4 },
  pressed: { opacity: 0.65 },
  label: { fontSize: typeScale.bodyLg, fontWeight: '600' },
});
