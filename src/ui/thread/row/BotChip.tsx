// Tells bots from people.
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { marksBot, type ResolvedAuthor, senderTag } from '../../../vocabulary/people/names';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space } from '../../theme';

export const BOT_SPOKEN = 'a bot — a program, not a person';

/** An author for screen readers, where only the avatar or the name is shown. */
export const spokenAuthor = (author: ResolvedAuthor & { readonly discriminator?: string }): string =>
  [author.name, senderTag(author.discriminator), marksBot(author) && BOT_SPOKEN].filter(Boolean).join(', ');

interface SmallChipProps {
  /** Read by screen readers in place of the content. */
  readonly spoken: string;
  /** The chip is on the coloured bubble of an own message. */
  readonly onBubble?: boolean;
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

export const SmallChip = ({ spoken, onBubble = false, style, children }: SmallChipProps) => (
  <View role="img" aria-label={spoken} style={[styles.chip, onBubble && styles.chipOnBubble, style]}>
    {children}
  </View>
);

export const BotChip = ({ onBubble = false }: { readonly onBubble?: boolean }) => (
  <SmallChip spoken={BOT_SPOKEN} onBubble={onBubble}>
    <Text
      aria-hidden
      maxFontSizeMultiplier={1.3}
      style={[styles.botChipText, onBubble && styles.botChipTextOnBubble]}
    >
      BOT
    </Text>
  </SmallChip>
);

const styles = createStyles({
  chip: {
    flexDirection: 'row',
    flexShrink: 0,
    alignItems: 'center',
    paddingHorizontal: space.xs,
    paddingVertical: 1,
    borderRadius: 4,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.bgSunken,
  },
  chipOnBubble: { borderColor: 'rgba(255,255,255,0.35)', backgroundColor: 'rgba(0,0,0,0.18)' },
  botChipText: {
    color: colors.textFaint,
    fontSize: 9,
    lineHeight: 12,
    fontWeight: '700',
    letterSpacing: 0.4,
  },
  botChipTextOnBubble: { color: 'rgba(255,255,255,0.92)' },
});
