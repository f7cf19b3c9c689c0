import { closeThread, openProfile } from '../../../phone/navigation/whereabouts';
import { usePhone } from '../../../phone/usePhone';
import { GroupScreen } from '../../../ui/messages/conversations/GroupScreen';
import type { Group } from '../../../vocabulary/people/people';
import { useOnForward } from '../useForwarding';

interface GroupViewProps {
  readonly selfUserId: string;
  readonly group: Group;
}

export function GroupView({ selfUserId, group }: GroupViewProps) {
  const { gateway, navigation, media } = usePhone();
  return (
    <GroupScreen
      group={group}
      selfUserId={selfUserId}
      groups={gateway}
      media={media}
      onForward={useOnForward()}
      onBack={() => navigation.go(closeThread)}
      onOpenProfile={(profile) => navigation.go(openProfile(profile))}
    />
  );
}
