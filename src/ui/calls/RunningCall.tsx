import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import { usePeerAvatarSources } from '../controls/peerAvatar';
import type { CallView } from './callView';
import { InCallScreen } from './InCallScreen';

/** Fills `InCallScreen` with the call that this phone is in. */
export function RunningCall({ view }: { readonly view: CallView }) {
  const { session, gateway, calls, callPlace } = usePhone();
  const avatars = usePeerAvatarSources(
    useStore(session, ({ self }) => self),
    {
      friends: useGatewayValue(gateway, (g) => g.people.friends),
      groups: useGatewayValue(gateway, (g) => g.groups.all),
      communityRosters: useGatewayValue(gateway, (g) => g.communities.rosters),
    },
  );
  return (
    <InCallScreen
      call={useStore(calls.call)}
      audio={useStore(calls.audio)}
      title={useStore(calls.title)}
      avatars={avatars}
      view={view}
      onMinimise={useStore(callPlace.hasApp) ? callPlace.minimise : undefined}
    />
  );
}
