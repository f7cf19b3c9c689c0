import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';

export function SettingsSection({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <View style={styles.section}>
      {title !== undefined && (
        <Text role="heading" style={styles.sectionTitle}>
          {title}
        </Text>
      )}
      <View style={styles.card}>{children}</View>
    </View>
  );
}

const styles = createStyles({
  section: { marginBottom: space.lg },
  sectionTitle: {
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontWeight: '700',
    paddingHorizontal: space.xs,
    paddingBottom: 6,
  },
  card: { backgroundColor: colors.bgElevated, borderRadius: 12, overflow: 'hidden' },
});
