import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { communityMuteChannelIds } from '../../../account/notifications/mutes';
import { useMinute } from '../../../state/hooks/useMinute';
import type {
  Channel,
  Community,
  CommunityEvent,
  CommunityMember,
} from '../../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../../vocabulary/community/communityKinds';
import { hasPerm, type MyPerms, PERM, resolveMask } from '../../../vocabulary/community/permissions';
import { column } from '../../column';
import { BOTH_LINES, ConnectionWaitLine } from '../../controls/connectionWait';
import { useKeptPlace } from '../../controls/keptPlace';
import { CountBadge } from '../../controls/listWidgets';
import { createStyles } from '../../createStyles';
import { MuteBell, type MuteControlInput } from '../../messages/conversations/muteControls';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { foldAgenda, upcomingEvents } from '../events/eventRules';
import { useRosterRequest } from '../useRosterRequest';
import { HomeRow, TextChannelRow, VoiceChannelRow } from './homeRows';
import { JoinVoiceSheet } from './JoinVoiceSheet';
import { voiceNames } from './voiceLines';

export interface ChannelListScreenProps extends Pick<MuteControlInput, 'gateway'> {
  readonly community: Community;
  /** Unread messages by channel id. */
  readonly channelUnread: ReadonlyMap<string, number>;
  readonly channelMentionUnread: ReadonlyMap<string, number>;
  /** User ids in the call of each voice channel, by channel id. */
  readonly voiceStates: ReadonlyMap<string, readonly string[]>;
  /** Null until the server has sent them. */
  readonly perms: MyPerms | null;
  /** The voice channel whose call this device is in. */
  readonly connectedVoiceChannelId?: string | null;
  /** This device is in a call or ringing somebody. */
  readonly callBusy?: boolean;
  readonly requestRoster: (communityId: string) => void;
  readonly rosters: ReadonlyMap<string, ReadonlyMap<string, CommunityMember>>;
  readonly onOpenChannel: (channel: Channel) => void;
  /** Joins the channel's call or returns to it; absent if the app can't make calls. */
  readonly onJoinVoice?: (channel: Channel) => void;
  /** Absent until the server has sent them. */
  readonly events?: readonly CommunityEvent[];
  readonly requestEvents: (communityId: string) => void;
  readonly onOpenEvents: () => void;
  readonly onOpenMyTime?: () => void;
  /** Requests that wait for this person's decision. */
  readonly approvals?: { readonly items: readonly unknown[] };
  readonly onOpenApprovals?: () => void;
}

const NO_SERIES: ReadonlySet<string> = new Set();
const NOBODY: readonly string[] = [];

/** A community's home: its events, its channels and who is in their calls. */
export function ChannelListScreen(props: ChannelListScreenProps) {
  const { community, rosters, requestRoster, events, requestEvents, voiceStates } = props;
  const { id, name, channels } = community;
  const { top } = useSafeInsets();
  const [asking, setAsking] = useState<Channel | null>(null);
  const place = useKeptPlace(`community ${id}`);

  useRosterRequest(id, rosters.has(id), requestRoster);
  const eventsMissing = events === undefined;
  useEffect(() => {
    if (eventsMissing) requestEvents(id);
  }, [id, eventsMissing, requestEvents]);

  const { texts, voices } = useMemo(() => {
    const sorted = [...channels].sort((a, b) => a.position - b.position);
    return {
      texts: sorted.filter(({ kind }) => kind === 'text'),
      voices: sorted.filter(({ kind }) => kind === 'voice'),
    };
  }, [channels]);

  const canCall = props.onJoinVoice !== undefined;
  const joinVoice = (channel: Channel) => {
    if (channel.id === props.connectedVoiceChannelId) props.onJoinVoice?.(channel);
    else setAsking(channel);
  };
  return (
    <View style={styles.screen}>
      <View style={[styles.header, { paddingTop: top + space.sm }]}>
        <View style={styles.texts}>
          <Text role="heading" numberOfLines={1} style={styles.name}>
            {name}
          </Text>
          <ConnectionWaitLine />
        </View>
        <MuteBell
          gateway={props.gateway}
          convoId={id}
          title={name}
          scope="community"
          channelIds={communityMuteChannelIds(channels)}
        />
      </View>
      <ScrollView {...place} style={[column.scroller, styles.scroller]} contentContainerStyle={styles.rows}>
        <CompanyRows {...props} />
        <EventsRow events={events} onPress={props.onOpenEvents} />
        <Section title="Text channels" channels={texts}>
          {(channel) => (
            <TextChannelRow
              key={channel.id}
              channel={channel}
              unread={props.channelUnread.get(channel.id) ?? 0}
              mentions={props.channelMentionUnread.get(channel.id) ?? 0}
              onPress={() => props.onOpenChannel(channel)}
            />
          )}
        </Section>
        <Section title="Voice channels" channels={voices}>
          {(channel) => (
            <VoiceChannelRow
              key={channel.id}
              channel={channel}
              inCall={voiceStates.get(channel.id)?.length ?? 0}
              connected={channel.id === props.connectedVoiceChannelId}
              canJoin={canCall && hasPerm(resolveMask(props.perms, channel.id), PERM.JOIN_CALL)}
              onPress={() => joinVoice(channel)}
            />
          )}
        </Section>
      </ScrollView>
      {asking && (
        <JoinVoiceSheet
          channelName={asking.name}
          {...voiceNames(voiceStates.get(asking.id) ?? NOBODY, rosters.get(id))}
          busy={props.callBusy === true}
          onJoin={() => props.onJoinVoice?.(asking)}
          onClose={() => setAsking(null)}
        />
      )}
    </View>
  );
}

/** Working time exists only in companies; its approvals are shown only to those who may decide. */
function CompanyRows({ community, perms, approvals, onOpenMyTime, onOpenApprovals }: ChannelListScreenProps) {
  if (!isCompanyCommunity(community.kind)) return null;
  const mask = resolveMask(perms);
  const decides = hasPerm(mask, PERM.APPROVE_LEAVE) || hasPerm(mask, PERM.APPROVE_SCHEDULE);
  const waiting = approvals?.items.length ?? 0;
  return (
    <>
      {onOpenMyTime && (
        <HomeRow icon="timer" label="My time" testID="channel-list-my-time" onPress={onOpenMyTime} />
      )}
      {onOpenApprovals && decides && (
        <HomeRow
          icon="check"
          label="Approvals"
          spoken={waiting > 0 ? `Approvals, ${waiting} waiting` : undefined}
          testID="channel-list-approvals"
          onPress={onOpenApprovals}
        >
          {waiting > 0 && <CountBadge text={`${waiting}`} />}
        </HomeRow>
      )}
    </>
  );
}

function eventsSummary(
  events: readonly CommunityEvent[] = [],
  now: number,
): { text: string; isLive: boolean } | undefined {
  const upcoming = upcomingEvents(events, now);
  if (upcoming.some(({ live }) => live)) return { text: 'Live now', isLive: true };
  const count = foldAgenda(upcoming, NO_SERIES).length;
  return count > 0 ? { text: `${count} upcoming`, isLive: false } : undefined;
}

interface EventsRowProps {
  readonly events: readonly CommunityEvent[] | undefined;
  readonly onPress: () => void;
}

function EventsRow({ events, onPress }: EventsRowProps) {
  const summary = eventsSummary(events, useMinute());
  return (
    <HomeRow
      icon="calendar"
      label="Events"
      spoken={summary && `Events, ${summary.text}`}
      testID="channel-list-events"
      onPress={onPress}
    >
      {summary && <Text style={[styles.note, summary.isLive && styles.live]}>{summary.text}</Text>}
    </HomeRow>
  );
}

interface SectionProps {
  readonly title: string;
  readonly channels: readonly Channel[];
  readonly children: (channel: Channel) => ReactNode;
}

const Section = ({ title, channels, children }: SectionProps) =>
  channels.length > 0 && (
    <>
      <Text role="heading" aria-level={2} style={styles.section}>
        {title}
      </Text>
      {channels.map(children)}
    </>
  );

const styles = createStyles({
  screen: { flex: 1, minWidth: 0, backgroundColor: colors.bg },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingLeft: space.lg,
    paddingRight: space.sm,
    paddingBottom: space.sm,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: colors.border,
  },
  texts: { flex: 1, minWidth: 0, ...BOTH_LINES },
  name: { color: colors.text, fontSize: 17, fontWeight: '700' },
  // On the left, the list of communities is in the way.
  scroller: { marginLeft: 0, paddingLeft: 0 },
  rows: { padding: space.sm, paddingBottom: space.xl },
  section: {
    paddingTop: space.lg,
    paddingBottom: space.xs,
    paddingHorizontal: space.sm,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontWeight: '700',
  },
  note: { color: colors.textFaint, fontSize: typeScale.meta },
  live: { color: colors.successText, fontWeight: '600' },
});
