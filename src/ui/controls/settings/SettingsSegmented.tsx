import { Pressable, StyleSheet, View } from 'react-native';
import { pressOnSpace } from '../../browserProps';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';
import { HitArea } from '../HitArea';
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
        {options.map((option) => {
          const selected = option.value === value;
          const choose = () => onChange(option.value);
          return (
            <Pressable
              key={option.value}
              role="radio"
              aria-checked={selected}
              {...pressOnSpace(choose)}
              onPress={choose}
              style={({ pressed }) => [
                styles.segment,
                selected ? styles.segmentOn : pressed && rowStyles.pressed,
              ]}
            >
              <HitArea y={4} />
              <Text numberOfLines={1} style={[styles.segmentText, selected && styles.segmentTextOn]}>
                {option.label}
              </Text>
            </Pressable>
          );
        })}
      </View>
      {hint ? <Text style={rowStyles.hint}>{hint}</Text> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  segmented: { gap: space.xs, paddingHorizontal: space.lg, paddingVertical: space.sm },
  segmentedLabel: { color: colors.text, fontSize: typeScale.body, fontWeight: '600' },
  segments: { flexDirection: 'row', flexWrap: 'wrap', gap: space.xs },
  segment: {
    minHeight: touch.min - 8,
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    borderWidth: 1,
    borderColor: colors.controlOff,
    alignItems: 'center',
    justifyContent: 'center',
  },
  segmentOn: { backgroundColor: colors.accent, borderColor: colors.accent },
  segmentText: { color: colors.text, fontSize: typeScale.body },
  segmentTextOn: { color: colors.onAccent, fontWeight: '600' },
});
