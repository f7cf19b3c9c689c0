import type { AskLeavePreview } from '../../../time/leave/askLeaveView';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

/** What the leave costs, and what is left of the year's. */
export function LeavePrice({ preview: { big, after } }: { readonly preview: AskLeavePreview }) {
  if (!big) return null;
  return (
    <Text style={styles.line}>
      {big.map(({ text, name }) => (
        <Text key={text} style={name && styles.figure}>
          {text}
        </Text>
      ))}
      {after && (
        <>
          <Text>{' → '}</Text>
          <Text style={after.over && styles.over}>{after.text}</Text>
          {after.approx !== null && <Text style={styles.approx}>{`  ${after.approx}`}</Text>}
        </>
      )}
    </Text>
  );
}

const styles = createStyles({
  line: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20 },
  figure: { fontWeight: '700' },
  over: { color: colors.warning, fontWeight: '700' },
  approx: { color: colors.textFaint, fontSize: typeScale.body },
});
