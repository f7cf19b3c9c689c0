import { Pressable, StyleSheet, View } from 'react-native';
import type { RetentionPick } from '../../../vocabulary/files/media';
import { retentionPickCopy } from '../../../vocabulary/files/mediaTexts';
import { describedBy, pressOnSpace } from '../../browserProps';
import { HitArea } from '../../controls/HitArea';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';
import type { RetentionChoice } from './attachRules';

interface RetentionPickerProps extends RetentionChoice {
  readonly onChange: (pick: RetentionPick) => void;
}

const HINT = 'tray-retention-caption';

/** How long the server keeps what is sent, if it gets it at all. */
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
          const choose = () => onChange(option);
          return (
            <Pressable
              key={option}
              role="radio"
              aria-checked={isChosen}
              aria-label={label}
              {...describedBy(isChosen && HINT)}
              {...pressOnSpace(choose)}
              testID={`tray-retention-${option}`}
              onPress={choose}
              style={({ pressed }) => [styles.pill, isChosen && styles.chosen, pressed && styles.pressed]}
            >
              <HitArea x={3} y={(touch.min - PILL) / 2} />
              <Text style={[styles.pillText, isChosen && styles.chosenText]}>{short}</Text>
            </Pressable>
          );
        })}
      </View>
      <Text nativeID={HINT} testID={HINT} style={styles.hint}>
        {retentionPickCopy(value)!.hint}
      </Text>
    </View>
  );
}

const PILL = 28;

const styles = StyleSheet.create({
  block: { gap: space.sm, paddingHorizontal: space.md },
  row: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: space.sm },
  label: { color: colors.textDim, fontSize: typeScale.meta },
  pill: {
    height: PILL,
    justifyContent: 'center',
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  chosen: { backgroundColor: colors.accent },
  pressed: { opacity: 0.7 },
  pillText: { color: colors.textDim, fontSize: typeScale.meta, fontWeight: '600' },
  chosenText: { color: colors.onAccent },
  hint: { color: colors.textFaint, fontSize: typeScale.micro, lineHeight: 15 },
});
