import { useEffect, useRef } from 'react';
import { Pressable, type View } from 'react-native';
import { bringIntoView } from '../../../../platform/input/focus';
import { announce } from '../../../../platform/screen/announce';
import { Avatar } from '../../../controls/Avatar';
import { BarScroller, composerBar } from '../../../controls/BarScroller';
import { createStyles } from '../../../createStyles';
import { Text } from '../../../Text';
import { colors, radius, space, typeScale } from '../../../theme';
import { BOT_SPOKEN, BotChip } from '../../row/BotChip';
import type { MentionCandidate } from '../../threadAuthors';
import { mentionKey } from '../mentionPicks';

interface MentionBarProps {
  readonly matches: readonly MentionCandidate[];
  /** The person whom the arrow keys have chosen. */
  readonly marked?: MentionCandidate;
  readonly onPick: (candidate: MentionCandidate) => void;
}

/** The people and bots that fit the "@…" being typed. */
export function MentionBar({ matches, marked, onPick }: MentionBarProps) {
  if (matches.length === 0) return null;
  return (
    <BarScroller style={composerBar} contentStyle={styles.chips}>
      {matches.map((candidate) => (
        <MentionChip
          key={mentionKey(candidate)}
          candidate={candidate}
          isMarked={candidate === marked}
          onPick={onPick}
        />
      ))}
    </BarScroller>
  );
}

interface MentionChipProps extends Pick<MentionBarProps, 'onPick'> {
  readonly candidate: MentionCandidate;
  readonly isMarked: boolean;
}

function MentionChip({ candidate, isMarked, onPick }: MentionChipProps) {
  const { userId, name, tag, kind, avatarAccent, avatarUrl } = candidate;
  const isBot = kind === 'bot';
  const spoken = [`Mention ${name}`, tag, isBot && BOT_SPOKEN].filter(Boolean).join(', ');
  const chip = useRef<View>(null);
  // The focus stays in the text field, so a screen reader would not notice the choice.
  useEffect(() => {
    if (!isMarked) return;
    bringIntoView(chip.current);
    announce(spoken);
  }, [isMarked, spoken]);
  return (
    <Pressable
      ref={chip}
      role="button"
      aria-label={spoken}
      testID={`mention-${isBot ? 'bot-' : ''}${name}`}
      onPress={() => onPick(candidate)}
      style={({ pressed }) => [styles.chip, isMarked && styles.marked, pressed && styles.pressed]}
    >
      <Avatar size={22} name={name} accent={avatarAccent} avatarUrl={avatarUrl} userId={userId} />
      <Text numberOfLines={1} style={styles.name}>
        {name}
      </Text>
      {tag !== undefined && <Text style={[styles.tag, isMarked && styles.tagMarked]}>{tag}</Text>}
      {isBot && <BotChip />}
    </Pressable>
  );
}

const styles = createStyles({
  chips: { gap: space.sm, paddingHorizontal: space.md, paddingVertical: 6 },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    maxWidth: 200,
    minHeight: 36,
    paddingLeft: 7,
    paddingRight: space.md,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  marked: { backgroundColor: colors.accentDeep },
  pressed: { opacity: 0.65 },
  tag: { flexShrink: 0, color: colors.textDim, fontSize: typeScale.meta },
  tagMarked: { color: colors.text },
  name: { flexShrink: 1, color: colors.text, fontSize: typeScale.body },
});
