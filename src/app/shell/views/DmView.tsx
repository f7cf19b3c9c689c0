import { closeThread, openProfile } from '../../../phone/navigation/whereabouts';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { DmScreen } from '../../../ui/messages/conversations/DmScreen';
import type { Friend } from '../../../vocabulary/people/people';
import { useOnForward } from '../useForwarding';

interface DmViewProps {
  readonly selfUserId: string;
  readonly friend: Friend;
}

export function DmView({ selfUserId, friend }: DmViewProps) {
  const { gateway, navigation } = usePhone();
  return (
    <DmScreen
      friend={friend}
      selfUserId={selfUserId}
      dm={gateway}
      onForward={useOnForward()}
      onBack={() => navigation.go(closeThread)}
      onOpenProfile={(profile) => navigation.go(openProfile(profile))}
      presenceLive={useGatewayValue(gateway, (g) => g.presenceLive)}
    />
  );
}
