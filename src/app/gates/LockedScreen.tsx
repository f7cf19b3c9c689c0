import { View } from 'react-native';
import { createStyles } from '../../ui/createStyles';
import { Text } from '../../ui/Text';
import { colors, space, typeScale } from '../../ui/theme';

/** Stands in for the app on a locked phone. */
export const LockedScreen = () => (
  <View style={styles.locked}>
    <Text style={styles.product}>Rozerivu</Text>
    <Text style={styles.line}>Unlock your phone to continue</Text>
  </View>
);

const styles = createStyles({
  locked: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    backgroundColor: colors.bg,
  },
  product: { color: colors.text, fontSize: 28, fontWeight: '700' },
  line: { color: colors.textFaint, fontSize: typeScale.bodyLg },
});
