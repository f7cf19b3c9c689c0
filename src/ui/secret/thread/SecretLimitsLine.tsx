import { Pressable, View } from 'react-native';
import { secretThreadText } from '../../../secretchat/texts/thread';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, space, touch, typeScale } from '../../theme';

interface SecretLimitsLineProps {
  readonly text: string;
  readonly actions: readonly { readonly label: string; readonly onPress: () => void }[];
  /** Absent if the person has to choose one of the actions. */
  readonly onDismiss?: () => void;
}

/** A notice at the top of a secret chat, which stays until the person closes it. */
export function SecretLimitsLine({ text, actions, onDismiss }: SecretLimitsLineProps) {
  return (
    <View role="region" aria-label={text} style={[styles.line, !onDismiss && styles.whole]}>
      <Icon name="lock" size={iconSize.sm} color={colors.accentText} />
      <View style={styles.words}>
        <Text style={styles.text}>{text}</Text>
        <View style={styles.actions}>
          {actions.map(({ label, onPress }) => (
            <Pressable
              key={label}
              role="button"
              onPress={onPress}
              style={({ pressed }) => pressed && styles.pressed}
            >
              <HitArea x={8} y={16} />
              <Text style={styles.more}>{label}</Text>
            </Pressable>
          ))}
        </View>
      </View>
      {onDismiss && (
        <Pressable
          role="button"
          aria-label={secretThreadText.limits.dismiss}
          onPress={onDismiss}
          style={({ pressed }) => [styles.dismiss, pressed && styles.pressed]}
        >
          <Icon name="close" size={iconSize.sm} color={colors.textDim} />
        </Pressable>
      )}
    </View>
  );
}

const styles = createStyles({
  line: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingVertical: space.sm,
    paddingLeft: space.lg,
    backgroundColor: colors.bgElevated,
    // The touch areas of its buttons would make the banner scroll.
    overflow: 'hidden',
  },
  whole: { paddingRight: space.lg },
  words: { flex: 1, minWidth: 0, alignItems: 'flex-start', gap: space.xs },
  text: { color: colors.textDim, fontSize: typeScale.meta, lineHeight: 17 },
  actions: { flexDirection: 'row', flexWrap: 'wrap', columnGap: space.xl, rowGap: space.md },
  more: { color: colors.accentText, fontSize: typeScale.body, fontWeight: '600' },
  pressed: { opacity: 0.7 },
  dismiss: { width: touch.min, height: touch.min, alignItems: 'center', justifyContent: 'center' },
});
