import { View } from 'react-native';
import { minutesToHhmm } from '../../../time/hours/durations';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';

/** How far one press moves a time, in minutes. */
export const TIME_STEP = 15;

interface StepperProps {
  readonly label: string;
  readonly spokenLabel?: string;
  /** Minutes since midnight; null while no time is set. */
  readonly minute: number | null;
  readonly min: number;
  readonly max: number;
  /** The time that the first press sets. */
  readonly fallback: number;
  /** Minutes by which a long press moves the time. */
  readonly longStep?: number;
  readonly disabled?: boolean;
  readonly onChange: (minute: number) => void;
}

/** A time of the day, moved by its two buttons. */
export function Stepper(props: StepperProps) {
  const { label, spokenLabel = label, minute, min, max, fallback, longStep, disabled, onChange } = props;
  const shown = minute === null ? '—' : minutesToHhmm(minute);
  const move = (by: number) => () =>
    onChange(Math.min(max, Math.max(min, minute === null ? fallback : minute + by)));
  const held = longStep === 60 ? 'an hour' : `${longStep} minutes`;

  const button = (sign: string, direction: 1 | -1, words: string) => (
    <ActionButton
      tone="plain"
      square
      label={sign}
      disabled={disabled ?? false}
      spoken={minute === null ? `Set ${spokenLabel}` : `${spokenLabel} ${TIME_STEP} minutes ${words}`}
      hint={longStep === undefined ? undefined : `Hold to move ${held}`}
      onPress={move(direction * TIME_STEP)}
      onLongPress={longStep === undefined ? undefined : move(direction * longStep)}
    />
  );

  return (
    <View style={styles.field}>
      <Text style={styles.label}>{label}</Text>
      <View style={styles.row}>
        {button('−', -1, 'earlier')}
        <Text
          aria-live="polite"
          aria-label={`${spokenLabel} ${shown}`}
          numberOfLines={1}
          style={styles.value}
        >
          {shown}
        </Text>
        {button('+', 1, 'later')}
      </View>
    </View>
  );
}

const styles = createStyles({
  // With large text, the next stepper wraps to a new line.
  field: { flexGrow: 1, flexBasis: 150, minWidth: 'auto', gap: space.xs },
  label: { color: colors.textDim, fontSize: typeScale.meta, fontWeight: '700' },
  row: { flexDirection: 'row', alignItems: 'center', gap: space.xs },
  value: {
    flexGrow: 1,
    minWidth: 56,
    color: colors.text,
    fontSize: 17,
    fontVariant: ['tabular-nums'],
    textAlign: 'center',
  },
});
