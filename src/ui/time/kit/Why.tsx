import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

/** Explains why something can't be done, or what went wrong. */
export const Why = ({ children }: { readonly children: ReactNode }) => (
  <View style={styles.panel}>
    <Text style={styles.text}>{children}</Text>
  </View>
);

const styles = createStyles({
  panel: {
    paddingHorizontal: space.md,
    paddingVertical: space.sm,
    borderRadius: radius.sm,
    backgroundColor: colors.bgInput,
  },
  text: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 19 },
});
