import { View } from 'react-native';
import { TIME_REFUSALS } from '../../../time/approvals/timeRefusals';
import type { HoursEditorState } from '../../../time/hours/hoursEditor';
import { HOURS_OFFLINE, SAME_DAY_ASK_WARNING } from '../../../time/hours/hoursEditorRules';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { HintLine } from '../kit/HintLine';

/** The result of a change of hours, and why it can't be sent yet. */
export function HoursOutcome({ shown }: { readonly shown: HoursEditorState }) {
  const { net, hasRealChange, longDay, shapeError, error } = shown;
  const isWaiting = useConnectionWait();
  const faults = [
    ...(longDay ? [TIME_REFUSALS.dayTooLong(longDay)] : []),
    ...(shapeError && !error ? [shapeError] : []),
    ...shown.ruleErrors,
  ];
  return (
    <View style={styles.lines}>
      <Text style={[styles.tally, (net !== 0 || !hasRealChange) && styles.warning]}>{shown.tally}</Text>
      {shown.sameDayAsk && <Text style={[styles.line, styles.warning]}>{SAME_DAY_ASK_WARNING}</Text>}
      {faults.map((text) => (
        <Text key={text} style={[styles.line, styles.fault]}>
          {text}
        </Text>
      ))}
      {isWaiting && <HintLine>{HOURS_OFFLINE}</HintLine>}
    </View>
  );
}

const styles = createStyles({
  lines: { gap: space.xs },
  tally: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  line: { fontSize: typeScale.bodyLg, lineHeight: 20 },
  warning: { color: colors.warning },
  fault: { color: colors.dangerText },
});
