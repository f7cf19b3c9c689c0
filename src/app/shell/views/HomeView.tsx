import { useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { CommunityRail } from '../../../ui/community/CommunityRail';
import { ChannelListScreen, type ChannelListScreenProps } from '../../../ui/community/home/ChannelListScreen';
import { ActionButton } from '../../../ui/controls/ActionButton';
import { useSafeInsets } from '../../../ui/safeArea';
import { Text } from '../../../ui/Text';
import { colors, space, typeScale } from '../../../ui/theme';
import { timeScreens } from '../../neighbours/time';
import type { ShellViewProps } from '../shellContext';
import { homeCommunity, openEvents, openTime, orderCommunities, selectCommunity } from '../shellView';
import { ConnectingView } from './ConnectingView';

export function HomeView({ shell }: ShellViewProps) {
  const { gateway, state, change, openJoinSheet } = shell;
  const communities = useGatewayValue(gateway, (g) => g.communities);
  const loaded = useGatewayValue(gateway, (g) => g.communitiesLoaded);
  const ordered = useMemo(() => orderCommunities(communities.values()), [communities]);
  const channelUnread = useGatewayValue(gateway, (g) => g.channelUnread);
  const channelMentionUnread = useGatewayValue(gateway, (g) => g.channelMentionUnread);
  const community = homeCommunity(ordered, state.homeCommunityId);
  if (!community) return loaded ? <NoCommunities onJoin={openJoinSheet} /> : <ConnectingView />;
  return (
    <View style={styles.home}>
      <CommunityRail
        communities={ordered}
        selectedId={community.id}
        channelUnread={channelUnread}
        channelMentionUnread={channelMentionUnread}
        onSelect={(communityId) => change(selectCommunity(communityId))}
        onAdd={openJoinSheet}
      />
      <ChannelList
        key={community.id}
        shell={shell}
        community={community}
        channelUnread={channelUnread}
        channelMentionUnread={channelMentionUnread}
      />
    </View>
  );
}

interface ChannelListProps
  extends ShellViewProps,
    Pick<ChannelListScreenProps, 'community' | 'channelUnread' | 'channelMentionUnread'> {}

function ChannelList({ shell, community, ...unread }: ChannelListProps) {
  const { gateway, host, call, callBusy, go, change } = shell;
  const { id: communityId } = community;
  const voiceStates = useGatewayValue(gateway, (g) => g.voiceStates);
  const perms = useGatewayValue(gateway, (g) => g.communityPerms.get(communityId)) ?? null;
  const rosters = useGatewayValue(gateway, (g) => g.communityRosters);
  const events = useGatewayValue(gateway, (g) => g.events.communityEvents.get(communityId));
  const connectedId = call?.voiceChannel?.channelId ?? null;
  return (
    <ChannelListScreen
      {...unread}
      community={community}
      voiceStates={voiceStates}
      perms={perms}
      connectedVoiceChannelId={connectedId}
      callBusy={callBusy}
      requestRoster={gateway.requestRoster}
      rosters={rosters}
      onOpenChannel={(channel) => go.openChannel({ communityId, channelId: channel.id })}
      onJoinVoice={
        call
          ? (channel) => {
              if (host.bar && channel.id === connectedId) host.bar.onReturn();
              else call.joinVoiceChannel(community, channel);
            }
          : undefined
      }
      events={events}
      requestEvents={gateway.events.requestCommunityEvents}
      onOpenEvents={() => change(openEvents({ communityId, focusEventId: null }))}
      approvals={timeScreens?.useTimeInbox(gateway, communityId)}
      onOpenMyTime={timeScreens ? () => change(openTime({ communityId, view: 'home' })) : undefined}
      onOpenApprovals={timeScreens ? () => change(openTime({ communityId, view: 'approvals' })) : undefined}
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

const styles = StyleSheet.create({
  home: { flex: 1, flexDirection: 'row', minHeight: 0 },
  empty: { flex: 1, alignItems: 'flex-start', gap: space.lg, paddingHorizontal: space.lg },
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 21 },
});
