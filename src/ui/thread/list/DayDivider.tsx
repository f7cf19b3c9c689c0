import { StyleSheet, View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

export function DayDivider({ label }: { readonly label: string }) {
  return (
    <View style={styles.day}>
      <View style={styles.rule} />
      <Text role="heading" numberOfLines={1} style={styles.label}>
        {label}
      </Text>
      <View style={styles.rule} />
    </View>
  );
}

const styles = createStyles({
  day: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    paddingVertical: space.md,
  },
  rule: { flex: 1, height: StyleSheet.hairlineWidth, backgroundColor: colors.border },
  label: {
    flexShrink: 1,
    overflow: 'hidden',
    paddingHorizontal: 10,
    paddingVertical: 3,
    borderRadius: radius.pill,
    backgroundColor: colors.bgElevated,
    color: colors.textDim,
    fontSize: typeScale.micro,
    fontWeight: '600',
  },
});
