import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { type ChipTone, chipTones, radius, space, typeScale } from '../../theme';

interface SettingsChipProps {
  tone?: ChipTone;
  children: ReactNode;
  testID?: string;
}

export function SettingsChip({ tone = 'neutral', children, testID }: SettingsChipProps) {
  const { fg, bg } = chipTones[tone];
  return (
    <View testID={testID} style={[styles.chip, { backgroundColor: bg }]}>
      <Text numberOfLines={1} style={[styles.chipText, { color: fg }]}>
        {children}
      </Text>
    </View>
  );
}

const styles = createStyles({
  chip: {
    maxWidth: '100%',
    flexShrink: 1,
    overflow: 'hidden',
    borderRadius: radius.pill,
    paddingHorizontal: space.sm,
    paddingVertical: 2,
  },
  chipText: { fontSize: typeScale.meta, fontWeight: '600' },
});
