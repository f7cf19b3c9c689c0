import { useMemo } from 'react';
import { dmFilesWith } from '../../../media/refusals';
import { closeThread, openProfile } from '../../../phone/navigation/whereabouts';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { DmScreen } from '../../../ui/messages/conversations/DmScreen';
import type { Friend } from '../../../vocabulary/people/people';
import { useOverShell } from '../overShell';
import { useCalling } from '../useCalling';
import { useOnForward } from '../useForwarding';

interface DmViewProps {
  readonly selfUserId: string;
  readonly friend: Friend;
}

export function DmView({ selfUserId, friend }: DmViewProps) {
  const { gateway, navigation, media } = usePhone();
  const { callBusy, startCall } = useCalling();
  return (
    <DmScreen
      friend={friend}
      selfUserId={selfUserId}
      dm={gateway}
      files={useFiles(friend.userId)}
      media={media}
      onForward={useOnForward()}
      onCall={startCall}
      callBusy={callBusy}
      onBack={() => navigation.go(closeThread)}
      onOpenProfile={(profile) => navigation.go(openProfile(profile))}
      presenceLive={useGatewayValue(gateway, (g) => g.presenceLive)}
    />
  );
}

/** Files that go to this friend by themselves, rather than in a message. */
function useFiles(userId: string) {
  const { gateway } = usePhone();
  const { showNotice } = useOverShell().notices;
  const files = useGatewayValue(gateway, (g) => (g.files.canSend() ? g.files : null));
  return useMemo(
    () => (files ? dmFilesWith(userId, files, showNotice) : undefined),
    [userId, files, showNotice],
  );
}
