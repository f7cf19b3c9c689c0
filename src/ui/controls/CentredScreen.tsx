import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../createStyles';
import { colors, space } from '../theme';

/** A screen with little content, centred. */
export const CentredScreen = ({ children }: { children?: ReactNode }) => (
  <View style={styles.screen}>{children}</View>
);

const styles = createStyles({
  screen: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.lg,
    padding: space.xl,
    backgroundColor: colors.bg,
  },
});
