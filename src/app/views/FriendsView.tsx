import { FriendsScreen } from '../../ui/people/FriendsScreen';
import type { ShellViewProps } from '../shell';

export function FriendsView({ shell }: ShellViewProps) {
  const { self, gateway, call, callBusy, go, state } = shell;
  const { requestsAsked } = state;
  return (
    <FriendsScreen
      // Each asking opens the tab anew, on the requests.
      key={requestsAsked}
      self={self}
      gateway={gateway}
      initialSegment={requestsAsked === null ? undefined : 'pending'}
      onOpenDm={(friend) => go.openDm(friend.userId)}
      onOpenProfile={go.openProfile}
      onCall={call?.startCall}
      onJoin={call?.joinDmCall}
      callBusy={callBusy}
    />
  );
}
