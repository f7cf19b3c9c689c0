import { Pressable } from 'react-native';
import { createStyles } from '../createStyles';
import { Icon, type IconName } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';

interface SheetRowProps {
  readonly icon: IconName;
  readonly label: string;
  readonly danger?: boolean;
  readonly disabled?: boolean;
  readonly menuItem?: boolean;
  readonly minHeight?: number;
  readonly testID?: string;
  /** Closes the sheet. Called before `onPress`, so that nothing opens over a sheet that is still there. */
  readonly onClose: () => void;
  readonly onPress: () => void;
}

/** A choice in a bottom sheet. */
export function SheetRow({
  icon,
  label,
  danger = false,
  disabled = false,
  menuItem = false,
  minHeight = touch.min,
  testID,
  onClose,
  onPress,
}: SheetRowProps) {
  return (
    <Pressable
      role={menuItem ? 'menuitem' : 'button'}
      aria-disabled={disabled}
      disabled={disabled}
      testID={testID}
      onPress={() => {
        onClose();
        onPress();
      }}
      style={({ pressed }) => [
        styles.row,
        { minHeight },
        disabled ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      <Icon name={icon} size={iconSize.md} color={danger ? colors.dangerText : colors.textDim} />
      <Text numberOfLines={2} style={[styles.label, danger && styles.dangerLabel]}>
        {label}
      </Text>
    </Pressable>
  );
}

const styles = createStyles({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
    // Drawn inside the row, because the scroller would cut off an outline around it.
    outlineOffset: -2,
  },
  disabled: { opacity: 0.35 },
  pressed: { backgroundColor: colors.bgElevated },
  label: { flexShrink: 1, minWidth: 0, color: colors.text, fontSize: typeScale.title },
  dangerLabel: { color: colors.dangerText },
});
