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
      <View style={[styles.line, valueTone && styles.wrapping]}>
        <RowText label={label} />
        {value !== '' && (
          <View style={valueTone ? styles.chipRoom : styles.valueRoom}>
            {valueTone ? (
              <SettingsChip tone={valueTone}>{value}</SettingsChip>
            ) : (
              <Text numberOfLines={1} style={styles.value}>
                {value}
              </Text>
            )}
          </View>
        )}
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
  line: { flexDirection: 'row', alignItems: 'center', gap: space.lg },
  // A chip wraps below a long label instead of being cut off.
  wrapping: { flexWrap: 'wrap', rowGap: space.xs },
  chipRoom: { flexGrow: 1, flexShrink: 1, maxWidth: '100%', alignItems: 'flex-end' },
  // The width left by the label, but always enough for a short word.
  valueRoom: { flexGrow: 1000, flexShrink: 1, flexBasis: 0, minWidth: 64, alignItems: 'flex-end' },
  value: { color: colors.textFaint, fontSize: typeScale.body },
});
