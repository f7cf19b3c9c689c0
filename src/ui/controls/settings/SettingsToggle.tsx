import { useId } from 'react';
import { ActivityIndicator, Pressable, Switch, View } from 'react-native';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { describedBy, pressOnSpace } from '../../browserProps';
import { createStyles } from '../../createStyles';
import { colors, space } from '../../theme';
import { RowText, rowStyles } from './rowParts';

export interface SettingsToggleProps {
  label: string;
  hint?: string;
  value: boolean;
  onChange: (value: boolean) => void;
  disabled?: boolean;
  /** A change is under way; presses are ignored until it ends. */
  busy?: boolean;
  /** A change is under way, but the switch can be turned back. */
  onItsWay?: boolean;
  /** Indented, as a detail of the row above. */
  nested?: boolean;
  accessibilityLabel?: string;
  testID?: string;
}

export function SettingsToggle({
  label,
  hint,
  value,
  onChange,
  disabled = false,
  busy = false,
  onItsWay = busy,
  nested = false,
  accessibilityLabel = label,
  testID,
}: SettingsToggleProps) {
  const hintId = useId();
  const isSlow = useOverdue(onItsWay);
  const flip = () => {
    if (!busy) onChange(!value);
  };
  const thumb = disabled ? colors.textFaint : colors.onAccent;
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-disabled={disabled}
      aria-busy={onItsWay}
      aria-label={accessibilityLabel}
      {...describedBy(hint && hintId)}
      {...pressOnSpace(disabled ? undefined : flip)}
      testID={testID}
      disabled={disabled}
      onPress={flip}
      style={({ pressed }) => [
        rowStyles.row,
        nested && styles.nested,
        pressed && !disabled && !busy && rowStyles.pressed,
      ]}
    >
      <RowText label={label} hint={hint} hintId={hintId} color={disabled ? colors.textFaint : colors.text} />
      {isSlow && <ActivityIndicator size={SPINNER} color={colors.textFaint} style={styles.spinner} />}
      {/* Only shows the value: the row itself is the switch. Disabled, so that the keyboard skips it. */}
      <View aria-hidden style={styles.untouchable}>
        <Switch
          disabled
          value={value}
          trackColor={
            disabled
              ? { false: colors.bg, true: colors.bgInput }
              : { false: colors.controlOff, true: colors.accent }
          }
          thumbColor={thumb}
          {...{ activeThumbColor: thumb }}
        />
      </View>
    </Pressable>
  );
}

const SPINNER = 14;

const styles = createStyles({
  nested: { paddingLeft: 2 * space.lg, paddingVertical: space.sm },
  untouchable: { pointerEvents: 'none' },
  /** Stands in the gap, as the text would otherwise become narrower, and the rows below move. */
  spinner: { marginHorizontal: -(SPINNER + space.lg) / 2 },
});
