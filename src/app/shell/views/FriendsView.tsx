import { FriendsScreen } from '../../../ui/people/FriendsScreen';
import type { ShellViewProps } from '../shellContext';

export function FriendsView({ shell }: ShellViewProps) {
  const { self, gateway, call, callBusy, go, state } = shell;
  const { friendsAsked } = state;
  return (
    <FriendsScreen
      // Each asking opens the tab anew.
      key={friendsAsked?.count}
      self={self}
      gateway={gateway}
      initialSegment={friendsAsked?.to === 'answer' ? 'pending' : undefined}
      initialAdding={friendsAsked?.to === 'add'}
      onOpenDm={(friend) => go.openDm(friend.userId)}
      onOpenProfile={go.openProfile}
      onCall={call?.startCall}
      onJoin={call?.joinDmCall}
      callBusy={callBusy}
    />
  );
}
