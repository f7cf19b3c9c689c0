import { Pressable, View } from 'react-native';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, radius, space, touch, typeScale } from '../theme';

interface SheetAction {
  label: string;
  onPress: () => void;
  disabled?: boolean;
  testID?: string;
}

interface SheetActionsProps {
  /** A function alone gets the label "Cancel". */
  cancel: (() => void) | SheetAction;
  primary: SheetAction;
  destructive?: SheetAction;
}

/** The buttons at the end of a sheet. */
export function SheetActions({ cancel, primary, destructive }: SheetActionsProps) {
  return (
    <View style={styles.row}>
      {destructive && <TextButton {...destructive} color={colors.dangerText} />}
      <TextButton
        {...(typeof cancel === 'function' ? { label: 'Cancel', onPress: cancel } : cancel)}
        color={colors.text}
      />
      <Pressable
        role="button"
        aria-disabled={primary.disabled}
        testID={primary.testID}
        disabled={primary.disabled}
        onPress={primary.onPress}
        style={({ pressed }) => [
          styles.primary,
          primary.disabled ? styles.primaryOff : pressed && styles.primaryPressed,
        ]}
      >
        <Text numberOfLines={2} style={styles.primaryLabel}>
          {primary.label}
        </Text>
      </Pressable>
    </View>
  );
}

function TextButton({ label, onPress, disabled, testID, color }: SheetAction & { color: string }) {
  return (
    <Pressable
      role="button"
      testID={testID}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.textButton, pressed && styles.textButtonPressed]}
    >
      <Text style={[styles.label, { color }]}>{label}</Text>
    </Pressable>
  );
}

const styles = createStyles({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    paddingTop: space.md,
    // The first label and the main button end where the sheet's texts and fields do.
    paddingRight: space.md,
  },
  textButton: {
    minHeight: touch.min,
    paddingHorizontal: space.md,
    borderRadius: 10,
    alignItems: 'center',
    justifyContent: 'center',
  },
  textButtonPressed: { backgroundColor: colors.bgElevated },
  label: { fontSize: typeScale.title, fontWeight: '600' },
  primary: {
    flex: 1,
    minHeight: touch.min,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: colors.accent,
  },
  primaryPressed: { backgroundColor: colors.accentDeep },
  primaryOff: { opacity: 0.4 },
  primaryLabel: {
    color: colors.onAccent,
    fontSize: typeScale.title,
    fontWeight: '700',
    textAlign: 'center',
  },
});
