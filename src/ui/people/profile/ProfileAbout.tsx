// The parts of a profile below the name: bio, age of the account, friends in common, former handles.
import { View } from 'react-native';
import { fullDate, monthYear } from '../../../vocabulary/dates/timeLabels';
import { Avatar } from '../../controls/Avatar';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text, WrittenText } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import { MAX_CHIPS, mutualsCaption, type ProfileCard } from './profileCard';

export const Bio = ({ text }: { readonly text: string }) => (
  <View style={styles.bio}>
    <View style={styles.bioBar} />
    <WrittenText selectable style={styles.bioText}>
      {text}
    </WrittenText>
  </View>
);

export const MemberSince = ({ at }: { readonly at: number }) => (
  <View style={styles.line}>
    <Icon name="calendar" size={iconSize.sm} color={colors.textFaint} />
    <Text style={styles.faint}>Member since {monthYear(at)}</Text>
  </View>
);

export function MutualFriends({ mutualCount, mutuals }: Pick<ProfileCard, 'mutualCount' | 'mutuals'>) {
  const caption = mutualsCaption(mutualCount, mutuals);
  if (caption === '') return null;
  const faces = mutuals.slice(0, MAX_CHIPS);
  const more = mutualCount - faces.length;
  return (
    <View style={styles.mutuals}>
      <View aria-hidden style={styles.line}>
        <View style={styles.faces}>
          {faces.map(({ userId, displayName }, i) => (
            <View key={userId} style={[styles.face, i > 0 && styles.faceOver]}>
              <Avatar size={FACE} userId={userId} name={displayName} />
            </View>
          ))}
        </View>
        {more > 0 && <Text style={styles.more}>+{more}</Text>}
      </View>
      <Text style={styles.faint}>{caption}</Text>
    </View>
  );
}

export const FormerHandles = ({ handles }: { readonly handles: ProfileCard['formerHandles'] }) => (
  <View style={styles.former}>
    <Text role="heading" style={styles.heading}>
      Previously known as
    </Text>
    {handles.map(({ handle, until }) => (
      <View key={`${handle} ${until}`} style={styles.formerRow}>
        <Text numberOfLines={1} style={styles.formerHandle}>
          {handle}
        </Text>
        <Text style={styles.faint}>until {fullDate(until)}</Text>
      </View>
    ))}
  </View>
);

const FACE = 28;
const FACE_RING = 2;

const styles = createStyles({
  bio: { flexDirection: 'row', gap: space.md },
  bioBar: { width: 3, borderRadius: radius.pill, backgroundColor: colors.accent },
  bioText: { flex: 1, minWidth: 0, color: colors.text, fontSize: typeScale.title, lineHeight: 21 },
  line: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  faint: { color: colors.textDim, fontSize: typeScale.body },
  mutuals: { gap: space.sm },
  faces: { flexDirection: 'row', marginLeft: -FACE_RING },
  face: { borderRadius: radius.pill, borderWidth: FACE_RING, borderColor: colors.bg },
  faceOver: { marginLeft: -10 - FACE_RING },
  more: { color: colors.textDim, fontSize: typeScale.body, fontWeight: '600' },
  former: { gap: space.sm },
  heading: { color: colors.textFaint, fontSize: typeScale.meta, fontWeight: '700' },
  formerRow: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: space.md },
  formerHandle: { flexShrink: 1, color: colors.text, fontSize: typeScale.bodyLg },
});
