import { closeThread, openProfile } from '../../../phone/navigation/navigationState';
import { usePhone } from '../../../phone/usePhone';
import { ChannelScreen } from '../../../ui/community/ChannelScreen';
import type { Channel, Community } from '../../../vocabulary/community/communities';
import { useOnForward } from '../useForwarding';

interface ChannelViewProps {
  readonly selfUserId: string;
  readonly community: Community;
  readonly channel: Channel;
}

export function ChannelView({ selfUserId, community, channel }: ChannelViewProps) {
  const { gateway, navigation, media, drafts } = usePhone();
  return (
    <ChannelScreen
      community={community}
      channel={channel}
      selfUserId={selfUserId}
      gateway={gateway}
      media={media}
      drafts={drafts}
      onForward={useOnForward()}
      onBack={() => navigation.go(closeThread)}
      onOpenProfile={(profile) => navigation.go(openProfile(profile))}
    />
  );
}
