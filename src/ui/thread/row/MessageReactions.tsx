import { useMemo } from 'react';
import { Pressable, View } from 'react-native';
import type { Reaction } from '../../../vocabulary/chat/messages';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

interface ReactionGroup {
  readonly emoji: string;
  readonly count: number;
  /** The person is among those who reacted so. */
  readonly mine: boolean;
}

/** One group an emoji, in the order in which each was first used. */
function groupReactions(reactions: readonly Reaction[], selfUserId: string): ReactionGroup[] {
  const groups = new Map<string, ReactionGroup>();
  for (const { emoji, userId } of reactions) {
    const { count, mine } = groups.get(emoji) ?? { count: 0, mine: false };
    groups.set(emoji, { emoji, count: count + 1, mine: mine || userId === selfUserId });
  }
  return [...groups.values()];
}

interface MessageReactionsProps {
  readonly reactions: readonly Reaction[];
  readonly selfUserId: string;
  /** The message is the person's own. */
  readonly mine: boolean;
  readonly canToggle?: boolean;
  readonly onToggle: (emoji: string, add: boolean) => void;
}

export function MessageReactions({
  reactions,
  selfUserId,
  mine,
  canToggle = true,
  onToggle,
}: MessageReactionsProps) {
  const groups = useMemo(() => groupReactions(reactions, selfUserId), [reactions, selfUserId]);
  if (groups.length === 0) return null;
  return (
    <View style={[styles.reactions, mine && styles.reactionsMine]}>
      {groups.map((group) => {
        const spoken = `${group.emoji} reaction, ${group.count}`;
        return (
          <Pressable
            key={group.emoji}
            role="button"
            aria-label={canToggle ? `${spoken}, tap to ${group.mine ? 'remove' : 'add'} yours` : spoken}
            aria-disabled={!canToggle}
            disabled={!canToggle}
            onPress={() => onToggle(group.emoji, !group.mine)}
            style={({ pressed }) => [
              styles.reaction,
              group.mine && styles.reactionOwn,
              canToggle ? pressed && styles.pressed : styles.reactionOff,
            ]}
          >
            <HitArea x={4} y={4} />
            <Text style={styles.reactionEmoji}>{group.emoji}</Text>
            <Text style={[styles.reactionCount, group.mine && styles.reactionCountOwn]}>{group.count}</Text>
          </Pressable>
        );
      })}
    </View>
  );
}

const styles = createStyles({
  reactions: { flexDirection: 'row', flexWrap: 'wrap', gap: space.xs, marginTop: space.xs },
  reactionsMine: { justifyContent: 'flex-end' },
  reaction: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    paddingHorizontal: space.sm,
    paddingVertical: 3,
    borderRadius: radius.pill,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  reactionOwn: { borderColor: colors.accent, backgroundColor: '#2f2a66' },
  reactionOff: { opacity: 0.55 },
  reactionEmoji: { color: colors.text, fontSize: typeScale.bodyLg },
  reactionCount: { color: colors.textDim, fontSize: typeScale.meta, fontWeight: '600' },
  reactionCountOwn: { color: '#d9d2ff' },
  pressed: { opacity: 0.6 },
});
