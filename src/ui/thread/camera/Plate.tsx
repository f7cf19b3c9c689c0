import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

/** A short text over a picture. */
export const Plate = ({ text }: { readonly text: string }) => <Text style={styles.plate}>{text}</Text>;

const styles = createStyles({
  plate: {
    alignSelf: 'center',
    maxWidth: '92%',
    paddingHorizontal: space.md,
    paddingVertical: 6,
    borderRadius: radius.md,
    overflow: 'hidden',
    backgroundColor: colors.mediaPlate,
    color: colors.text,
    fontSize: typeScale.body,
    lineHeight: 18,
    textAlign: 'center',
  },
});
