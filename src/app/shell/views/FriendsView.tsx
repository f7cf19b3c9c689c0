import { openProfile, openThread } from '../../../phone/navigation/whereabouts';
import { usePhone } from '../../../phone/usePhone';
import { useStore } from '../../../state/hooks/useStore';
import { FriendsScreen } from '../../../ui/people/FriendsScreen';
import { useCalling } from '../useCalling';

export function FriendsView() {
  const { session, gateway, navigation } = usePhone();
  const { callBusy, startCall, joinDmCall } = useCalling();
  const asked = useStore(navigation, ({ friendsAsked }) => friendsAsked);
  return (
    <FriendsScreen
      // Each request to open this tab starts it over.
      key={asked?.count}
      self={useStore(session, ({ self }) => self)}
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
