// What the rows of the settings have in common.
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text, WrittenText } from '../../Text';
import { colors, space, touch, typeScale } from '../../theme';

interface RowTextProps {
  label: string;
  hint?: string;
  hintLines?: number;
  hintId?: string;
  color?: string;
  /** Which of them is in the person's own words. */
  written?: 'label' | 'hint' | undefined;
}

export function RowText({ label, hint, hintLines, hintId, color = colors.text, written }: RowTextProps) {
  const Label = written === 'label' ? WrittenText : Text;
  const Hint = written === 'hint' ? WrittenText : Text;
  return (
    <View style={rowStyles.rowText}>
      <Label style={[rowStyles.label, { color }, written === 'label' && rowStyles.written]}>{label}</Label>
      {hint ? (
        <Hint nativeID={hintId} numberOfLines={hintLines} style={[rowStyles.hint, rowStyles.rowHint]}>
          {hint}
        </Hint>
      ) : null}
    </View>
  );
}

export const rowStyles = createStyles({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    gap: space.lg,
    paddingHorizontal: space.lg,
    paddingVertical: 11,
    minHeight: touch.min,
    // The card would cut the frame of the focus.
    outlineOffset: -2,
  },
  pressed: { backgroundColor: colors.bgInput },
  rowText: { flexGrow: 1, flexShrink: 1, minWidth: 0, gap: 2 },
  label: { color: colors.text, fontSize: typeScale.title },
  // Begins where the lines around it do.
  written: { textAlign: 'left' },
  hint: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 16 },
  // As wide as the row allows, without asking for more room than the label does.
  rowHint: { width: 0, minWidth: '100%' },
});
