import { View } from 'react-native';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';

interface SheetHeadProps {
  readonly title: string;
  /** Says what the sheet is about, below the title. */
  readonly hint?: string;
}

/** Title and hint at the top of a bottom sheet. */
export const SheetHead = ({ title, hint }: SheetHeadProps) => (
  <View style={styles.head}>
    <Text role="heading" numberOfLines={2} style={styles.title}>
      {title}
    </Text>
    {hint !== undefined && <Text style={styles.hint}>{hint}</Text>}
  </View>
);

const styles = createStyles({
  head: { gap: space.xs, paddingHorizontal: space.md, paddingBottom: space.md },
  title: { color: colors.text, fontSize: 17, fontWeight: '700' },
  hint: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
});
