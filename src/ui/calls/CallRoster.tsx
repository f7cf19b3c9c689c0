import { ScrollView, View } from 'react-native';
import type { CallParticipant, CallState } from '../../calls/controller/types';
import { useOverdue } from '../../state/hooks/useOverdue';
import { GROUP_CALL_HINT_DELAY_MS, groupCallWaitingLine } from '../../vocabulary/people/noticeTexts';
import type { RequestEntry } from '../../vocabulary/people/people';
import { Avatar } from '../controls/Avatar';
import { type PeerAvatarSources, peerAvatar } from '../controls/peerAvatar';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import { absenceLine, tileSpokenName } from './callTexts';
import { ConnectionNote, MicOffMark } from './PersonMarks';

type DirectCall = Pick<CallState, 'phase' | 'isFriendAwaited' | 'metAt'>;

interface CallRosterProps {
  readonly call: DirectCall & Pick<CallState, 'withFriend' | 'groupCall' | 'connStatus'>;
  readonly title: string | null;
  readonly people: readonly CallParticipant[];
  /** Somebody else has been in the call at some time. */
  readonly hadPeople: boolean;
  readonly avatars: PeerAvatarSources;
}

const ARRIVAL_MS = 1000;

function columnsOf(count: number) {
  if (count <= 1) return { width: '60%', size: 88 } as const;
  return count <= 4 ? ({ width: '46%', size: 88 } as const) : ({ width: '30%', size: 64 } as const);
}

/** The other people in a call in which nobody sends video. */
export function CallRoster({ call, title, people, hadPeople, avatars }: CallRosterProps) {
  const { withFriend, groupCall, connStatus } = call;
  const { width, size } = columnsOf(people.length);
  return (
    <ScrollView style={styles.scroll} contentContainerStyle={styles.roster}>
      {people.length === 0 && withFriend && <Absent friend={withFriend} call={call} />}
      {people.length === 0 && !withFriend && (!groupCall || hadPeople) && connStatus !== 'connecting' && (
        <LateLine text="Waiting for others to join…" afterMs={ARRIVAL_MS} />
      )}
      {people.length === 0 && groupCall && !hadPeople && (
        <LateLine text={groupCallWaitingLine(title ?? '')} afterMs={GROUP_CALL_HINT_DELAY_MS} />
      )}
      <View style={styles.people}>
        {people.map((person) => {
          const { seed, accent, avatarUrl } = peerAvatar(person.userId, person.id, avatars);
          return (
            <View
              key={person.id}
              role="img"
              aria-label={tileSpokenName(person)}
              testID={`person-${person.id}`}
              style={[styles.person, { width }]}
            >
              <Avatar size={size} name={person.name} userId={seed} accent={accent} avatarUrl={avatarUrl} />
              <View style={styles.nameLine}>
                <Text numberOfLines={1} style={styles.name}>
                  {person.name}
                </Text>
                {person.micOff && <MicOffMark />}
              </View>
              <View style={styles.note}>
                <ConnectionNote state={person.connState} />
              </View>
            </View>
          );
        })}
      </View>
    </ScrollView>
  );
}

interface AbsentProps {
  readonly friend: RequestEntry;
  readonly call: DirectCall;
}

/** Stands in for a friend who has not joined yet, or has left. */
const Absent = ({ friend, call }: AbsentProps) => (
  <View style={styles.absent}>
    <View style={styles.dim}>
      <Avatar
        size={112}
        name={friend.displayName}
        userId={friend.userId}
        accent={friend.avatarAccent}
        avatarUrl={friend.avatarUrl}
      />
    </View>
    <Text style={styles.line}>{absenceLine(call, friend.displayName)}</Text>
  </View>
);

/** Not shown at once: those who are in the call already appear a moment later. */
const LateLine = ({ text, afterMs }: { readonly text: string; readonly afterMs: number }) =>
  useOverdue(true, afterMs) && <Text style={styles.line}>{text}</Text>;

const styles = createStyles({
  scroll: { flex: 1 },
  roster: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', padding: space.lg },
  absent: { alignItems: 'center', gap: space.lg },
  dim: { opacity: 0.75 },
  line: {
    maxWidth: 420,
    color: colors.textDim,
    fontSize: typeScale.title,
    lineHeight: 21,
    textAlign: 'center',
  },
  people: {
    alignSelf: 'stretch',
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'center',
    rowGap: space.xl,
    ...({ columnGap: '2%' } as object),
  },
  person: { alignItems: 'center', gap: space.xs },
  nameLine: {
    maxWidth: '100%',
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    paddingTop: space.xs,
  },
  name: { flexShrink: 1, color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  /** Takes no room, as the person would otherwise move once they are connected. */
  note: { height: 0 },
});
