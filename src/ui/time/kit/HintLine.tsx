import type { ReactNode } from 'react';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

interface HintLineProps {
  /** How many lines of it are seen at most. */
  readonly lines?: number;
  readonly children: ReactNode;
}

/** A quiet line that helps with the field above it. */
export const HintLine = ({ lines, children }: HintLineProps) => (
  <Text numberOfLines={lines} style={styles.hint}>
    {children}
  </Text>
);

const styles = createStyles({
  hint: { color: colors.textFaint, fontSize: typeScale.body, lineHeight: 18 },
});
