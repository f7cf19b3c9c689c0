import { Pressable } from 'react-native';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { colors, iconSize, touch } from '../../theme';

interface RoundButtonProps {
  readonly name: IconName;
  readonly label: string;
  readonly onPress: () => void;
  readonly disabled?: boolean;
  /** Makes the button a switch. */
  readonly checked?: boolean;
  readonly testID?: string;
}

/** A button over the live picture. */
export const RoundButton = ({
  name,
  label,
  onPress,
  disabled = false,
  checked,
  testID,
}: RoundButtonProps) => (
  <Pressable
    role={checked === undefined ? 'button' : 'switch'}
    aria-label={label}
    aria-disabled={disabled}
    aria-checked={checked}
    disabled={disabled}
    testID={testID}
    onPress={onPress}
    style={({ pressed }) => [styles.button, disabled ? styles.disabled : pressed && styles.pressed]}
  >
    <Icon name={name} size={iconSize.md} color={colors.text} />
  </Pressable>
);

const styles = createStyles({
  button: {
    width: touch.min,
    height: touch.min,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: touch.min / 2,
    backgroundColor: colors.mediaPlate,
  },
  disabled: { opacity: 0.4 },
  pressed: { opacity: 0.7 },
});
