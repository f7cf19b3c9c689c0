import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, typeScale } from '../theme';

/** The number in a badge. It grows only a little with the letters of the phone, since the badge doesn't grow. */
export const BadgeText = ({ children }: { readonly children: string }) => (
  <Text maxFontSizeMultiplier={1.3} style={styles.text}>
    {children}
  </Text>
);

const styles = createStyles({
  text: { color: colors.onAccent, fontSize: typeScale.badge, fontWeight: '700' },
});
