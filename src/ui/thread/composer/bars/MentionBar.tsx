import { Pressable } from 'react-native';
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
  readonly onPick: (candidate: MentionCandidate) => void;
}

/** The people and bots that fit the "@…" being typed. */
export function MentionBar({ matches, onPick }: MentionBarProps) {
  if (matches.length === 0) return null;
  return (
    <BarScroller style={composerBar} contentStyle={styles.chips}>
      {matches.map((candidate) => {
        const { userId, name, kind, avatarAccent, avatarUrl } = candidate;
        const isBot = kind === 'bot';
        return (
          <Pressable
            key={mentionKey(candidate)}
            role="button"
            aria-label={`Mention ${name}${isBot ? `, ${BOT_SPOKEN}` : ''}`}
            testID={`mention-${isBot ? 'bot-' : ''}${name}`}
            onPress={() => onPick(candidate)}
            style={({ pressed }) => [styles.chip, pressed && styles.pressed]}
          >
            <Avatar size={22} name={name} accent={avatarAccent} avatarUrl={avatarUrl} userId={userId} />
            <Text numberOfLines={1} style={styles.name}>
              {name}
            </Text>
            {isBot && <BotChip />}
          </Pressable>
        );
      })}
    </BarScroller>
  );
}

const styles = createStyles({
  chips: { gap: space.sm, paddingHorizontal: space.md, paddingVertical: 6 },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    maxWidth: 200,
    height: 36,
    paddingLeft: 7,
    paddingRight: space.md,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  pressed: { opacity: 0.65 },
  name: { flexShrink: 1, color: colors.text, fontSize: typeScale.body },
});
