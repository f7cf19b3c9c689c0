import { View } from 'react-native';
import { secretThreadText } from '../../secretchat/texts/thread';
import { ActionButton } from '../controls/ActionButton';
import { createStyles } from '../createStyles';
import { BottomSheet } from '../overlays/BottomSheet';
import { SheetHead } from '../overlays/SheetHead';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';

const TEXT = secretThreadText.limits;

/** What secret chats protect, and what they don't. */
export const SecretLimitsSheet = ({ onClose }: { readonly onClose: () => void }) => (
  <BottomSheet
    scrollable
    accessibilityLabel={TEXT.title}
    onClose={onClose}
    footer={
      <View style={styles.foot}>
        <ActionButton label={TEXT.ok} onPress={onClose} />
      </View>
    }
  >
    <SheetHead title={TEXT.title} />
    {TEXT.body.map((paragraph) => (
      <Text key={paragraph} style={styles.paragraph}>
        {paragraph}
      </Text>
    ))}
  </BottomSheet>
);

const styles = createStyles({
  paragraph: {
    paddingHorizontal: space.md,
    paddingBottom: space.md,
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
    lineHeight: 20,
  },
  foot: { paddingHorizontal: space.md, paddingTop: space.sm },
});
