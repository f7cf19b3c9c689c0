import { memo, type ReactNode } from 'react';
import { Animated, ScrollView, StyleSheet } from 'react-native';
import { typingLabel } from '../../../vocabulary/people/presence';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { StillLine } from '../StillLine';
import { useConversation, useThreadState } from '../threadContext';
import { Composer } from './Composer';
import { useComposerLift } from './composerLift';

/** The lower end of a thread: who is typing, and the composer or what replaces it. */
export const ComposerArea = memo(function ComposerArea({ block }: { readonly block?: ReactNode }) {
  const room = useComposerLift(useThreadState(({ drawer }) => drawer));
  const canPost = useConversation(({ writing }) => writing.canPost);
  return (
    <Animated.View style={[styles.area, { paddingBottom: room }]}>
      <TypingLine />
      <Composer />
      {!canPost && (
        <ScrollView style={styles.block} contentContainerStyle={styles.blockContent}>
          {block ?? <Text style={styles.blockText}>You don't have permission to post in this channel.</Text>}
        </ScrollView>
      )}
    </Animated.View>
  );
});

function TypingLine() {
  const names = useConversation(({ people }) => people.typingNames);
  return (
    <StillLine testID="thread-typing" style={styles.typing}>
      {typingLabel(names)}
    </StillLine>
  );
}

const styles = createStyles({
  area: { flexShrink: 1, minHeight: 0 },
  typing: {
    paddingHorizontal: space.lg,
    paddingVertical: 2,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontStyle: 'italic',
  },
  /** On a small screen, the card of the secret chats is taller than what is left. */
  block: {
    flexGrow: 0,
    flexShrink: 1,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: colors.border,
  },
  blockContent: { padding: space.lg },
  blockText: { color: colors.textDim, fontSize: typeScale.body, textAlign: 'center' },
});
