import { useState } from 'react';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { useGiven } from '../../state/hooks/useGiven';
import { ConnectionWaitLine, useConnectionWait } from '../controls/connectionWait';
import { Icon } from '../Icon';
import { AiDraftBanner } from '../messages/conversations/AiCards';
import { useMuteControl } from '../messages/conversations/muteControls';
import { colors, iconSize } from '../theme';
import { ThreadScreen } from '../thread/ThreadScreen';
import { type ChannelSurroundings, channelConversation } from './channelConversation';
import { RetentionNote } from './RetentionNote';
import { useRosterRequest } from './useRosterRequest';

interface ChannelScreenProps extends ChannelSurroundings {
  readonly onBack: () => void;
}

export const ChannelScreen = (props: ChannelScreenProps) => <OpenChannel key={props.channel.id} {...props} />;

function OpenChannel(props: ChannelScreenProps) {
  const { community, channel, gateway, onBack } = props;
  const communityId = community.id;
  const { id: channelId, name } = channel;
  const given = useGiven(props);
  const [conversation] = useState(() => channelConversation(given));
  const isRosterKnown = useGatewayValue(gateway, (g) => g.communities.rosters.has(communityId));
  useRosterRequest(communityId, isRosterKnown, gateway.communities.requestRoster);
  const mute = useMuteControl({ gateway, convoId: channelId, title: `#${name}` });
  const waiting = useConnectionWait();
  return (
    <>
      <ThreadScreen
        conversation={conversation}
        onBack={onBack}
        leading={
          <Icon name={channel.private ? 'lock' : 'hash'} size={iconSize.md} color={colors.textFaint} />
        }
        subtitle={
          waiting ? <ConnectionWaitLine /> : <RetentionNote days={community.channelRetentionDays ?? null} />
        }
        isMuted={mute.muted}
        menuRows={[mute.menuRow]}
        banner={<AiDraftBanner gateway={gateway} target={{ kind: 'channel', communityId, channelId }} />}
      />
      {mute.sheet}
    </>
  );
}
