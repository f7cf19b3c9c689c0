import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';

interface RowStatusProps {
  readonly label: string;
  readonly hasFailed?: boolean;
  readonly numberOfLines?: number;
  readonly children?: ReactNode;
}

/** The state of an own message below its bubble, about something that others don't see yet. */
export const RowStatus = ({ label, hasFailed = false, numberOfLines, children }: RowStatusProps) => (
  <View style={styles.lines}>
    <Text aria-live="polite" numberOfLines={numberOfLines} style={[styles.label, hasFailed && styles.failed]}>
      {label}
    </Text>
    {children && <View style={styles.line}>{children}</View>}
  </View>
);

const styles = createStyles({
  lines: { alignItems: 'flex-end', gap: space.xs, paddingTop: 3 },
  line: { flexDirection: 'row', alignItems: 'center', gap: space.lg },
  label: { color: colors.textFaint, fontSize: typeScale.meta, textAlign: 'right' },
  failed: { color: colors.dangerText },
});
