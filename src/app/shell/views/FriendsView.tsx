import { openProfile, openThread } from '../../../phone/navigation/navigationState';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { useStore } from '../../../state/hooks/useStore';
import { FriendsScreen } from '../../../ui/people/FriendsScreen';
import { useCalling } from '../useCalling';
import { ConnectingView } from './ConnectingView';

export function FriendsView() {
  const { session, gateway, navigation } = usePhone();
  const { callBusy, startCall, joinDmCall } = useCalling();
  const asked = useStore(navigation, ({ friendsAsked }) => friendsAsked);
  const self = useStore(session, (now) => now.self);
  // A server may send no friend list to somebody without friends. The communities come after it, and always.
  const known = useGatewayValue(gateway, (g) => g.people.friends.length > 0 || g.communities.isLoaded);
  if (!known) return <ConnectingView />;
  return (
    <FriendsScreen
      // Each request to open this tab starts it over.
      key={asked?.count}
      self={self}
      gateway={gateway}
      initialSegment={asked?.to === 'answer' ? 'pending' : undefined}
      initialAdding={asked?.to === 'add'}
      callBusy={callBusy}
      onCall={startCall}
      onJoin={joinDmCall}
      onOpenDm={({ userId }) => navigation.go(openThread({ kind: 'dm', userId }))}
      onOpenProfile={(profile) => navigation.go(openProfile(profile))}
    />
  );
}
