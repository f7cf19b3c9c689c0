import { ChannelScreen } from '../../../ui/community/ChannelScreen';
import type { Channel, Community } from '../../../vocabulary/community/communities';
import type { SelfViewProps } from '../shellContext';

interface ChannelViewProps extends SelfViewProps {
  readonly community: Community;
  readonly channel: Channel;
}

export const ChannelView = ({ shell, selfUserId, community, channel }: ChannelViewProps) => (
  <ChannelScreen
    community={community}
    channel={channel}
    selfUserId={selfUserId}
    sync={shell.gateway}
    onForward={shell.onForward}
    onBack={shell.go.closeThread}
    onOpenProfile={shell.go.openProfile}
  />
);
