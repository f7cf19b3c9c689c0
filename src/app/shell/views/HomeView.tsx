import { useMemo } from 'react';
import { View } from 'react-native';
import {
  homeCommunity,
  openEvents,
  openThread,
  openTime,
  orderCommunities,
  selectCommunity,
  setJoining,
} from '../../../phone/navigation/navigationState';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { systemClock } from '../../../platform/clock';
import { useStore } from '../../../state/hooks/useStore';
import { createTimeInbox } from '../../../time/approvals/inboxRead';
import { CommunityRail } from '../../../ui/community/CommunityRail';
import { ChannelListScreen, type ChannelListScreenProps } from '../../../ui/community/home/ChannelListScreen';
import { ActionButton } from '../../../ui/controls/ActionButton';
import { createStyles } from '../../../ui/createStyles';
import { MovingRows } from '../../../ui/overlays/MovingRows';
import { useSafeInsets } from '../../../ui/safeArea';
import { Text } from '../../../ui/Text';
import { colors, space, typeScale } from '../../../ui/theme';
import { useScreenModel } from '../../../ui/time/useScreenModel';
import { useCalling } from '../useCalling';
import { ConnectingView } from './ConnectingView';

export function HomeView() {
  const { gateway, navigation } = usePhone();
  const { go } = navigation;
  const communities = useGatewayValue(gateway, (g) => g.communities.all);
  const loaded = useGatewayValue(gateway, (g) => g.communities.isLoaded);
  const ordered = useMemo(() => orderCommunities(communities.values()), [communities]);
  const channelUnread = useGatewayValue(gateway, (g) => g.communities.unread);
  const channelMentionUnread = useGatewayValue(gateway, (g) => g.communities.mentionUnread);
  const community = homeCommunity(
    ordered,
    useStore(navigation, ({ homeCommunityId }) => homeCommunityId),
  );
  const join = () => go(setJoining(true));
  if (!community) return loaded ? <NoCommunities onJoin={join} /> : <ConnectingView />;
  return (
    <MovingRows style={styles.home}>
      <CommunityRail
        communities={ordered}
        selectedId={community.id}
        channelUnread={channelUnread}
        channelMentionUnread={channelMentionUnread}
        onSelect={(communityId) => go(selectCommunity(communityId))}
        onAdd={join}
      />
      <ChannelList
        key={community.id}
        community={community}
        channelUnread={channelUnread}
        channelMentionUnread={channelMentionUnread}
      />
    </MovingRows>
  );
}

type ChannelListProps = Pick<ChannelListScreenProps, 'community' | 'channelUnread' | 'channelMentionUnread'>;

function ChannelList({ community, ...unread }: ChannelListProps) {
  const { gateway, navigation, calls, callPlace } = usePhone();
  const { go } = navigation;
  const { id: communityId } = community;
  const [approvals] = useScreenModel(() => createTimeInbox(gateway, community, systemClock));
  const { callBusy, joinVoiceChannel } = useCalling();
  const connectedId = useStore(calls.call, ({ voiceChannel }) => voiceChannel?.channelId ?? null);
  return (
    <ChannelListScreen
      {...unread}
      gateway={gateway}
      community={community}
      voiceStates={useGatewayValue(gateway, (g) => g.communities.voiceStates)}
      connectedVoiceChannelId={connectedId}
      callBusy={callBusy}
      onJoinVoice={(channel) =>
        channel.id === connectedId ? callPlace.restore() : joinVoiceChannel(community, channel)
      }
      perms={useGatewayValue(gateway, (g) => g.communities.perms.get(communityId)) ?? null}
      requestRoster={gateway.communities.requestRoster}
      rosters={useGatewayValue(gateway, (g) => g.communities.rosters)}
      onOpenChannel={({ id }) => go(openThread({ kind: 'channel', communityId, channelId: id }))}
      events={useGatewayValue(gateway, (g) => g.events.communityEvents.get(communityId))}
      requestEvents={gateway.events.requestCommunityEvents}
      onOpenEvents={() => go(openEvents({ communityId, focusEventId: null }))}
      onOpenMyTime={() => go(openTime({ communityId, view: 'home' }))}
      approvals={approvals}
      onOpenApprovals={() => go(openTime({ communityId, view: 'approvals' }))}
    />
  );
}

function NoCommunities({ onJoin }: { readonly onJoin: () => void }) {
  const { top } = useSafeInsets();
  return (
    <View style={[styles.empty, { paddingTop: top + space.lg }]}>
      <Text role="heading" style={styles.title}>
        Communities
      </Text>
      <Text style={styles.text}>
        You're not in any communities yet. Join one with an invite code or link — creating a community is
        still done from Rozerivu on your computer.
      </Text>
      <ActionButton label="Join a community" onPress={onJoin} />
    </View>
  );
}

const styles = createStyles({
  home: { flex: 1, flexDirection: 'row', minHeight: 0 },
  empty: { flex: 1, alignItems: 'flex-start', gap: space.lg, paddingHorizontal: space.lg },
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 21 },
});
