import type { ReactNode } from 'react';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

interface HintLineProps {
  /** The most lines to show. */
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
