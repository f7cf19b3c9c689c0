import { View } from 'react-native';
import { createStyles } from '../createStyles';
import { Icon, type IconName } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, space, typeScale } from '../theme';

interface SheetHeadingProps {
  readonly icon: IconName;
  readonly title: string;
}

/** Title of a bottom sheet that lists something. */
export const SheetHeading = ({ icon, title }: SheetHeadingProps) => (
  <View style={styles.head}>
    <Icon name={icon} size={iconSize.sm} color={colors.textDim} />
    <Text role="heading" style={styles.title}>
      {title}
    </Text>
  </View>
);

const styles = createStyles({
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    paddingBottom: space.sm,
  },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
});
