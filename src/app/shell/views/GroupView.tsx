import { GroupScreen } from '../../../ui/messages/talks/GroupScreen';
import type { Group } from '../../../vocabulary/people/people';
import type { SelfViewProps } from '../shellContext';

export function GroupView({ shell, selfUserId, group }: SelfViewProps & { readonly group: Group }) {
  const { gateway, call, callBusy, go, onForward } = shell;
  return (
    <GroupScreen
      group={group}
      selfUserId={selfUserId}
      groups={gateway}
      onForward={onForward}
      onBack={go.closeThread}
      onOpenProfile={go.openProfile}
      onJoinCall={call?.joinGroupCall}
      callBusy={callBusy}
    />
  );
}
