import { useMemo } from 'react';
import { Pressable, View } from 'react-native';
import type { Reaction } from '../../../vocabulary/chat/messages';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { isSingleEmoji } from '../../emoji/runs';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { ROW_LONG_PRESS_MS } from './messageRowRules';

interface ReactionGroup {
  readonly emoji: string;
  readonly count: number;
  /** The person is among those who reacted with this emoji. */
  readonly mine: boolean;
}

/** Somebody could react with every emoji there is, and drawing a thousand of them keeps a phone busy for seconds. */
const MAX_GROUPS = 24;

/** One group for each emoji, in the order of their first use. Reactions that are not an emoji are left out. */
function groupReactions(reactions: readonly Reaction[], selfUserId: string): ReactionGroup[] {
  const groups = new Map<string, ReactionGroup>();
  for (const { emoji, userId } of reactions) {
    if (!isSingleEmoji(emoji)) continue;
    const { count, mine } = groups.get(emoji) ?? { count: 0, mine: false };
    groups.set(emoji, { emoji, count: count + 1, mine: mine || userId === selfUserId });
  }
  return [...groups.values()];
}

/** The person's own reactions come first, since they can be taken back, then the most used ones. */
function mostUsed(groups: readonly ReactionGroup[]): readonly ReactionGroup[] {
  if (groups.length <= MAX_GROUPS) return groups;
  const ranked = groups.toSorted((a, b) => Number(b.mine) - Number(a.mine) || b.count - a.count);
  const kept = new Set(ranked.slice(0, MAX_GROUPS));
  return groups.filter((group) => kept.has(group));
}

interface MessageReactionsProps {
  readonly reactions: readonly Reaction[];
  readonly selfUserId: string;
  /** The message is the person's own. */
  readonly mine: boolean;
  readonly canToggle?: boolean;
  readonly onToggle: (emoji: string, add: boolean) => void;
  readonly onLongPress?: () => void;
}

export function MessageReactions({
  reactions,
  selfUserId,
  mine,
  canToggle = true,
  onToggle,
  onLongPress,
}: MessageReactionsProps) {
  const groups = useMemo(() => groupReactions(reactions, selfUserId), [reactions, selfUserId]);
  const shown = useMemo(() => mostUsed(groups), [groups]);
  if (groups.length === 0) return null;
  const more = groups.length - shown.length;
  return (
    <View style={[styles.reactions, mine && styles.reactionsMine]}>
      {shown.map((group) => {
        const spoken = `${group.emoji} reaction, ${group.count}`;
        return (
          <Pressable
            key={group.emoji}
            role="button"
            aria-label={canToggle ? `${spoken}, tap to ${group.mine ? 'remove' : 'add'} yours` : spoken}
            aria-disabled={!canToggle}
            disabled={!canToggle}
            onPress={() => onToggle(group.emoji, !group.mine)}
            onLongPress={onLongPress}
            delayLongPress={ROW_LONG_PRESS_MS}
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
      {more > 0 && <Text style={styles.more}>+{more}</Text>}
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
  more: { alignSelf: 'center', color: colors.textDim, fontSize: typeScale.meta, fontWeight: '600' },
  pressed: { opacity: 0.6 },
});
