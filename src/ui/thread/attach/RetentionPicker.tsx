import { View } from 'react-native';
import { retentionPickCopy } from '../../../vocabulary/files/mediaTexts';
import type { RetentionPick } from '../../../vocabulary/files/retention';
import { Choice } from '../../controls/Choice';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { RetentionChoice } from './attachRules';

interface RetentionPickerProps extends RetentionChoice {
  readonly onChange: (pick: RetentionPick) => void;
}

const HINT = 'tray-retention-caption';

/** Chooses how long the server keeps the attachments, or that they go directly from phone to phone. */
export function RetentionPicker({ value, options, onChange }: RetentionPickerProps) {
  const hasDirect = options.includes('direct');
  return (
    <View style={styles.block}>
      <View
        role="radiogroup"
        aria-label={
          hasDirect ? 'Keep for: how long the server keeps it, or Direct only' : 'Keep on the server for'
        }
        style={styles.row}
      >
        <Text aria-hidden style={styles.label}>
          {hasDirect ? 'Keep for' : 'Keep on the server'}
        </Text>
        {options.map((option) => {
          const { short, label } = retentionPickCopy(option)!;
          const isChosen = option === value;
          return (
            <Choice
              key={option}
              small
              label={short}
              spoken={label}
              on={isChosen}
              describedBy={isChosen && HINT}
              testID={`tray-retention-${option}`}
              onPress={() => onChange(option)}
            />
          );
        })}
      </View>
      <Text nativeID={HINT} testID={HINT} style={styles.hint}>
        {retentionPickCopy(value)!.hint}
      </Text>
    </View>
  );
}

const styles = createStyles({
  block: { gap: space.sm, paddingHorizontal: space.md },
  row: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: space.sm },
  label: { color: colors.textDim, fontSize: typeScale.meta },
  hint: { color: colors.textFaint, fontSize: typeScale.micro, lineHeight: 15 },
});
