// Small things drawn in and around the rows of a thread, some of them in lists of people as well.
import { memo, type ReactNode, useMemo } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import type { Reaction } from '../../../vocabulary/chat/messages';
import { SEEN_BY_MAX_AVATARS, seenByLabel } from '../../../vocabulary/chat/seenBy';
import { marksBot, type ResolvedAuthor, senderTag } from '../../../vocabulary/people/names';
import { Avatar } from '../../controls/Avatar';
import { HitArea } from '../../controls/HitArea';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';
import type { SeenByMember } from '../threadAuthors';

export const BOT_SPOKEN = 'a bot — a program, not a person';

/** What a screen reader calls someone whose picture or name stands for them. */
export const spokenAuthor = (author: ResolvedAuthor & { readonly discriminator?: string }): string =>
  [author.name, senderTag(author.discriminator), marksBot(author) && BOT_SPOKEN].filter(Boolean).join(', ');

const LEAST_SLOP = 4;

interface AvatarButtonProps {
  /** The person's name. */
  readonly label: string;
  /** Such as "#1234". */
  readonly tag?: string;
  /** The picture's diameter, where it is smaller than a finger. */
  readonly size?: number;
  readonly onPress: () => void;
  readonly onLongPress?: () => void;
  readonly children: ReactNode;
}

/** A person's picture that opens their profile. */
export function AvatarButton({
  label,
  tag,
  size = touch.min,
  onPress,
  onLongPress,
  children,
}: AvatarButtonProps) {
  const slop = Math.max(LEAST_SLOP, (touch.min - size) / 2);
  return (
    <Pressable
      role="button"
      aria-label={`View ${label}'s profile${tag ? `, ${tag}` : ''}`}
      onPress={onPress}
      onLongPress={onLongPress}
      style={({ pressed }) => [styles.picture, pressed && styles.pressed]}
    >
      <HitArea x={slop} y={slop} />
      {children}
    </Pressable>
  );
}

interface SmallChipProps {
  /** What a screen reader says in place of what is drawn. */
  readonly spoken: string;
  /** It stands on the coloured bubble of an own message. */
  readonly onBubble?: boolean;
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

export const SmallChip = ({ spoken, onBubble = false, style, children }: SmallChipProps) => (
  <View role="img" aria-label={spoken} style={[styles.chip, onBubble && styles.chipOnBubble, style]}>
    {children}
  </View>
);

/** Marks a program among people. */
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

export function DayDivider({ label }: { readonly label: string }) {
  return (
    <View style={styles.day}>
      <View style={styles.dayRule} />
      <Text role="heading" numberOfLines={1} style={styles.dayLabel}>
        {label}
      </Text>
      <View style={styles.dayRule} />
    </View>
  );
}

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
            <HitArea x={LEAST_SLOP} y={LEAST_SLOP} />
            <Text style={styles.reactionEmoji}>{group.emoji}</Text>
            <Text style={[styles.reactionCount, group.mine && styles.reactionCountOwn]}>{group.count}</Text>
          </Pressable>
        );
      })}
    </View>
  );
}

interface SeenByStackProps {
  readonly members: readonly SeenByMember[];
  readonly style?: StyleProp<ViewStyle>;
}

/** Who has read so far. */
export const SeenByStack = memo(function SeenByStack({ members, style }: SeenByStackProps) {
  const more = members.length - SEEN_BY_MAX_AVATARS;
  return (
    <View testID="thread-seen-by" role="img" aria-label={seenByLabel(members)} style={[styles.seenBy, style]}>
      <Text aria-hidden style={styles.seenByText}>
        Seen by
      </Text>
      <View aria-hidden style={styles.seenByFaces}>
        {members.slice(0, SEEN_BY_MAX_AVATARS).map(({ userId, displayName, avatarAccent, avatarUrl }, i) => (
          <View key={userId} style={[styles.seenByFace, i > 0 && styles.seenByFaceOver]}>
            <Avatar
              size={SEEN_BY_FACE}
              userId={userId}
              name={displayName}
              accent={avatarAccent}
              avatarUrl={avatarUrl}
            />
          </View>
        ))}
      </View>
      {more > 0 && (
        <Text aria-hidden style={styles.seenByText}>
          +{more}
        </Text>
      )}
    </View>
  );
});

const SEEN_BY_FACE = 18;
const SEEN_BY_RING = 1.5;

const styles = StyleSheet.create({
  // Gives the frame of the focus its shape.
  picture: { borderRadius: radius.pill },
  pressed: { opacity: 0.6 },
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
  day: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    paddingVertical: space.md,
  },
  dayRule: { flex: 1, height: StyleSheet.hairlineWidth, backgroundColor: colors.border },
  dayLabel: {
    flexShrink: 1,
    overflow: 'hidden',
    paddingHorizontal: 10,
    paddingVertical: 3,
    borderRadius: radius.pill,
    backgroundColor: colors.bgElevated,
    color: colors.textDim,
    fontSize: typeScale.micro,
    fontWeight: '600',
  },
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
  seenBy: { flexDirection: 'row', alignItems: 'center', gap: space.xs },
  seenByText: { color: colors.textFaint, fontSize: typeScale.micro },
  seenByFaces: { flexDirection: 'row', alignItems: 'center' },
  seenByFace: { borderRadius: radius.pill, borderWidth: SEEN_BY_RING, borderColor: colors.bg },
  seenByFaceOver: { marginLeft: -6 },
});
