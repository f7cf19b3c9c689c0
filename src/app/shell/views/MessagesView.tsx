import { useGatewayValue } from '../../../phone/useGatewayValue';
import { MessagesScreen } from '../../../ui/messages/inbox/MessagesScreen';
import type { ShellViewProps } from '../shellContext';
import { openFriends, setSearch } from '../shellView';

export function MessagesView({ shell }: ShellViewProps) {
  const { self, gateway, secret, call, callBusy, go, change } = shell;
  const canSearch = useGatewayValue(gateway, (g) => g.features.search === true);
  return (
    <MessagesScreen
      selfUserId={self?.id ?? null}
      gateway={gateway}
      secret={secret ?? undefined}
      callBusy={callBusy}
      onOpenSearch={canSearch ? () => change(setSearch(true)) : undefined}
      onOpenDm={(friend) => go.openDm(friend.userId)}
      onOpenGroup={(group) => go.openGroup(group.id)}
      onOpenProfile={go.openProfile}
      onJoin={call?.joinDmCall}
      onJoinGroup={call?.joinGroupCall}
      onFindFriends={() => change(openFriends('add'))}
    />
  );
}
