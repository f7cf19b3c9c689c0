import type { ReactNode } from 'react';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

/** A quiet line that helps with the field above it. */
export const HintLine = ({ children }: { readonly children: ReactNode }) => (
  <Text style={styles.hint}>{children}</Text>
);

const styles = createStyles({
  hint: { color: colors.textFaint, fontSize: typeScale.body, lineHeight: 18 },
});
