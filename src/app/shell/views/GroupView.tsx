import { closeThread, openProfile } from '../../../phone/navigation/navigationState';
import { usePhone } from '../../../phone/usePhone';
import { GroupScreen } from '../../../ui/messages/conversations/GroupScreen';
import type { Group } from '../../../vocabulary/people/people';
import { useCalling } from '../useCalling';
import { useOnForward } from '../useForwarding';

interface GroupViewProps {
  readonly selfUserId: string;
  readonly group: Group;
}

export function GroupView({ selfUserId, group }: GroupViewProps) {
  const { gateway, navigation, media, drafts } = usePhone();
  const { callBusy, joinGroupCall } = useCalling();
  return (
    <GroupScreen
      group={group}
      selfUserId={selfUserId}
      gateway={gateway}
      media={media}
      drafts={drafts}
      onForward={useOnForward()}
      onJoinCall={joinGroupCall}
      callBusy={callBusy}
      onBack={() => navigation.go(closeThread)}
      onOpenProfile={(profile) => navigation.go(openProfile(profile))}
    />
  );
}
