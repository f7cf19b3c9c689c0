// Text and styles shared by all rows of the settings.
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
  /** Which of the two texts was written by the person, and so may be in any language. */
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
    // Drawn inside the row, because the card would cut off an outline around it.
    outlineOffset: -2,
  },
  pressed: { backgroundColor: colors.bgInput },
  rowText: { flexGrow: 1, flexShrink: 1, minWidth: 0, gap: 2 },
  label: { color: colors.text, fontSize: typeScale.title },
  // Starts at the left edge even in a right-to-left script.
  written: { textAlign: 'left' },
  hint: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 16 },
  // Fills the row without making it wider than the label needs.
  rowHint: { width: 0, minWidth: '100%' },
});
