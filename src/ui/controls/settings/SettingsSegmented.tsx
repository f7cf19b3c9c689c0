import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { Choice } from '../Choice';
import { rowStyles } from './rowParts';

interface SegmentOption<V extends string = string> {
  readonly value: V;
  readonly label: string;
}

interface SettingsSegmentedProps<V extends string> {
  label: string;
  hint?: string;
  options: readonly SegmentOption<V>[];
  value: V;
  onChange: (value: V) => void;
  testID?: string;
}

export function SettingsSegmented<V extends string>({
  label,
  hint,
  options,
  value,
  onChange,
  testID,
}: SettingsSegmentedProps<V>) {
  return (
    <View testID={testID} style={styles.segmented}>
      <Text style={styles.segmentedLabel}>{label}</Text>
      <View role="radiogroup" aria-label={label} style={styles.segments}>
        {options.map((option) => (
          <Choice
            key={option.value}
            label={option.label}
            on={option.value === value}
            onPress={() => onChange(option.value)}
          />
        ))}
      </View>
      {hint ? <Text style={rowStyles.hint}>{hint}</Text> : null}
    </View>
  );
}

const styles = createStyles({
  segmented: { gap: space.xs, paddingHorizontal: space.lg, paddingVertical: space.sm },
  segmentedLabel: { color: colors.text, fontSize: typeScale.body, fontWeight: '600' },
  segments: { flexDirection: 'row', flexWrap: 'wrap', gap: space.xs },
});
