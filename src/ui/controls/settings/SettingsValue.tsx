import { Pressable, View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { type ChipTone, colors, space, typeScale } from '../../theme';
import { RowText, rowStyles } from './rowParts';
import { SettingsChip } from './SettingsChip';

interface SettingsValueProps {
  label: string;
  hint?: string;
  value: string;
  /** Shows the value as a chip in this tone. */
  valueTone?: ChipTone;
  onLongPress?: () => void;
  testID?: string;
}

export function SettingsValue({ label, hint, value, valueTone, onLongPress, testID }: SettingsValueProps) {
  const content = (
    <>
      <View style={styles.line}>
        <RowText label={label} />
        {value !== '' &&
          (valueTone ? (
            <SettingsChip tone={valueTone}>{value}</SettingsChip>
          ) : (
            <Text style={styles.value}>{value}</Text>
          ))}
      </View>
      {hint ? <Text style={rowStyles.hint}>{hint}</Text> : null}
    </>
  );
  return onLongPress ? (
    <Pressable
      testID={testID}
      onLongPress={onLongPress}
      delayLongPress={800}
      style={[rowStyles.row, styles.whole]}
    >
      {content}
    </Pressable>
  ) : (
    <View testID={testID} style={[rowStyles.row, styles.whole]}>
      {content}
    </View>
  );
}

const styles = createStyles({
  whole: { flexDirection: 'column', alignItems: 'stretch', justifyContent: 'center', gap: 2 },
  // A value wraps below a long label, or with large letters, instead of being cut off.
  line: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'flex-end',
    columnGap: space.lg,
    rowGap: space.xs,
  },
  // Breaks a long address, whose beginning would otherwise lie outside the row.
  value: { maxWidth: '100%', color: colors.textFaint, fontSize: typeScale.body },
});
