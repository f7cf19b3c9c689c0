import type { ReactNode } from 'react';
import { Pressable, View } from 'react-native';
import { asWideAsWords, describedBy, pressOnSpace } from '../browserProps';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, radius, space, touch, typeScale } from '../theme';
import { HitArea } from './HitArea';

const HEIGHT = 40;
const SMALL_HEIGHT = 28;

interface ChoiceProps {
  readonly label: string;
  /** Label for screen readers, if `label` alone says too little. */
  readonly spoken?: string | undefined;
  readonly on: boolean;
  readonly onPress: () => void;
  readonly disabled?: boolean;
  /** Lower, for a row above the keyboard. */
  readonly small?: boolean;
  /** All choices in the row get the same width. */
  readonly wide?: boolean;
  /** Id of an element with further explanation, for screen readers. */
  readonly describedBy?: string | false;
  readonly testID?: string;
}

/** One of several choices. Has to be in a `ChoiceGroup` or another radio group. */
export function Choice(props: ChoiceProps) {
  const { label, spoken, on, onPress, disabled = false, small = false, wide = false, testID } = props;
  return (
    <Pressable
      role="radio"
      aria-label={spoken}
      aria-checked={on}
      aria-disabled={disabled}
      disabled={disabled}
      testID={testID}
      {...describedBy(props.describedBy)}
      {...pressOnSpace(disabled ? undefined : onPress)}
      onPress={onPress}
      style={({ pressed }) => [
        styles.chip,
        small && styles.small,
        wide && styles.wide,
        on && styles.on,
        !on && disabled && styles.disabled,
        !on && !disabled && pressed && styles.pressed,
      ]}
    >
      <HitArea x={small ? 3 : 0} y={(touch.min - (small ? SMALL_HEIGHT : HEIGHT)) / 2} />
      <Text style={[styles.label, small && styles.smallLabel, on && styles.labelOn]}>{label}</Text>
    </Pressable>
  );
}

interface ChoiceGroupProps {
  /** Shown above the choices; also their name for screen readers. */
  readonly label: string;
  /** Name of the group for screen readers, instead of the label. */
  readonly spoken?: string;
  readonly children: ReactNode;
}

export const ChoiceGroup = ({ label, spoken = label, children }: ChoiceGroupProps) => (
  <View style={styles.group}>
    {label !== '' && <FieldLabel>{label}</FieldLabel>}
    <View role="radiogroup" aria-label={spoken} style={styles.chips}>
      {children}
    </View>
  </View>
);

/** Label above a form field. */
export const FieldLabel = ({ children }: { readonly children: string }) => (
  <Text style={styles.fieldLabel}>{children}</Text>
);

const styles = createStyles({
  group: { gap: space.sm },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  chip: {
    minHeight: HEIGHT,
    maxWidth: '100%',
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: space.md,
    // Keeps a label of two lines off the border.
    paddingVertical: space.xs,
    borderWidth: 1,
    borderColor: colors.controlOff,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  wide: { flexGrow: 1, flexBasis: 0, ...asWideAsWords },
  small: { minHeight: SMALL_HEIGHT, paddingVertical: 0 },
  on: { borderColor: colors.accent, backgroundColor: colors.accent },
  disabled: { opacity: 0.45 },
  pressed: { opacity: 0.6 },
  label: { maxWidth: '100%', color: colors.text, fontSize: typeScale.bodyLg },
  smallLabel: { color: colors.textDim, fontSize: typeScale.meta, fontWeight: '600' },
  labelOn: { color: colors.onAccent, fontWeight: '700' },
  fieldLabel: { color: colors.textDim, fontSize: typeScale.body, fontWeight: '600' },
});
