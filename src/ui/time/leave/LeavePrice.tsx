import { StyleSheet, View } from 'react-native';
import type { AskLeavePreview } from '../../../time/leave/askLeaveView';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { HintLine } from '../kit/HintLine';

/** What the leave costs, and what is left of the year's. */
export function LeavePrice({ preview }: { readonly preview: AskLeavePreview }) {
  const { big, after, notes, small, over } = preview;
  if (!big && notes.length === 0 && small === null) return null;
  return (
    <View style={[styles.panel, over && styles.over]}>
      {big && (
        <Text style={styles.big}>
          {big.map(({ text, name }) => (
            <Text key={text} style={name && styles.figure}>
              {text}
            </Text>
          ))}
          {after && (
            <>
              {' → '}
              <Text style={after.over && styles.overText}>{after.text}</Text>
              {after.approx !== null && <Text style={styles.approx}>{`  ${after.approx}`}</Text>}
            </>
          )}
        </Text>
      )}
      {notes.map((note) => (
        <HintLine key={note}>{note}</HintLine>
      ))}
      {small !== null && <HintLine>{small}</HintLine>}
    </View>
  );
}

const styles = StyleSheet.create({
  panel: {
    gap: space.xs,
    padding: space.md,
    borderRadius: radius.sm,
    borderWidth: 1,
    borderColor: 'transparent',
    backgroundColor: colors.bgElevated,
  },
  over: { borderColor: colors.warning },
  big: { color: colors.text, fontSize: typeScale.titleLg, lineHeight: 23 },
  figure: { fontWeight: '700' },
  overText: { color: colors.warning, fontWeight: '700' },
  approx: { color: colors.textFaint, fontSize: typeScale.body },
});
