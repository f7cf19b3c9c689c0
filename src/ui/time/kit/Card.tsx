import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

interface CardProps {
  readonly title: string;
  /** Stands at the far end of the title's line. */
  readonly right?: ReactNode;
  readonly children: ReactNode;
}

export const Card = ({ title, right, children }: CardProps) => (
  <View style={styles.card}>
    <View style={styles.head}>
      <Text role="heading" style={styles.title}>
        {title}
      </Text>
      {right}
    </View>
    {children}
  </View>
);

const styles = StyleSheet.create({
  card: {
    gap: space.sm,
    padding: space.lg,
    borderRadius: radius.md,
    backgroundColor: colors.bgElevated,
  },
  head: { minHeight: 32, flexDirection: 'row', alignItems: 'center', gap: space.sm },
  title: { flex: 1, color: colors.text, fontSize: typeScale.title, fontWeight: '700' },
});
