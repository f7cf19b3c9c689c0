import { memo } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { SEEN_BY_MAX_AVATARS, seenByLabel } from '../../../vocabulary/chat/seenBy';
import { Avatar } from '../../controls/Avatar';
import { createStyles } from '../../createStyles';
import { EMPTY_LINE, Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import type { SeenByMember } from '../threadAuthors';

interface SeenByStackProps {
  readonly members: readonly SeenByMember[];
  readonly style?: StyleProp<ViewStyle>;
}

/** The people who have read up to this message. While there are none, it only keeps their place. */
export const SeenByStack = memo(function SeenByStack({ members, style }: SeenByStackProps) {
  if (members.length === 0)
    return (
      <Text aria-hidden style={[styles.text, styles.stack, style]}>
        {EMPTY_LINE}
      </Text>
    );
  const more = members.length - SEEN_BY_MAX_AVATARS;
  return (
    <View testID="thread-seen-by" role="img" aria-label={seenByLabel(members)} style={[styles.stack, style]}>
      <Text aria-hidden style={styles.text}>
        Seen by
      </Text>
      <View aria-hidden style={styles.faces}>
        {members.slice(0, SEEN_BY_MAX_AVATARS).map(({ userId, displayName, avatarAccent, avatarUrl }, i) => (
          <View key={userId} style={[styles.face, i > 0 && styles.faceOver]}>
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
        <Text aria-hidden style={styles.text}>
          +{more}
        </Text>
      )}
    </View>
  );
});

const SEEN_BY_FACE = 18;
const SEEN_BY_RING = 1.5;

const styles = createStyles({
  stack: {
    minHeight: SEEN_BY_FACE + 2 * SEEN_BY_RING,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
  },
  text: { color: colors.textFaint, fontSize: typeScale.micro },
  faces: { flexDirection: 'row', alignItems: 'center' },
  face: { borderRadius: radius.pill, borderWidth: SEEN_BY_RING, borderColor: colors.bg },
  faceOver: { marginLeft: -6 },
});
