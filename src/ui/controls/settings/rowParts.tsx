// What the rows of the settings have in common.
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, touch, typeScale } from '../../theme';

interface RowTextProps {
  label: string;
  hint?: string;
  hintLines?: number;
  hintId?: string;
  color?: string;
}

export function RowText({ label, hint, hintLines, hintId, color = colors.text }: RowTextProps) {
  return (
    <View style={rowStyles.rowText}>
      <Text style={[rowStyles.label, { color }]}>{label}</Text>
      {hint ? (
        <Text nativeID={hintId} numberOfLines={hintLines} style={[rowStyles.hint, rowStyles.rowHint]}>
          {hint}
        </Text>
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
  hint: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 16 },
  // As wide as the row allows, without asking for more room than the label does.
  rowHint: { width: 0, minWidth: '100%' },
});
