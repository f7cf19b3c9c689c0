import { useMemo } from 'react';
import { dmFilesWith } from '../../../media/refusals';
import { closeThread, openProfile, openThread } from '../../../phone/navigation/navigationState';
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
  const { gateway, navigation, media, drafts } = usePhone();
  const { callBusy, startCall } = useCalling();
  return (
    <DmScreen
      friend={friend}
      selfUserId={selfUserId}
      gateway={gateway}
      files={useFiles(friend.userId)}
      media={media}
      drafts={drafts}
      onForward={useOnForward()}
      secret={useSecretEntry(friend.userId)}
      onCall={startCall}
      callBusy={callBusy}
      onBack={() => navigation.go(closeThread)}
      onOpenProfile={(profile) => navigation.go(openProfile(profile))}
      presenceLive={useGatewayValue(gateway, (g) => g.presenceLive)}
    />
  );
}

/** The way to the secret chat with this friend. */
function useSecretEntry(userId: string) {
  const { gateway, navigation } = usePhone();
  const enabled = useGatewayValue(gateway, (g) => g.secretIdentity.state?.enabled);
  const started = useGatewayValue(
    gateway,
    (g) => g.secretDms.state?.threads.some(({ id }) => id === userId) ?? false,
  );
  return enabled ? { started, onOpen: () => navigation.go(openThread({ kind: 'sdm', userId })) } : undefined;
}

/** Files that go to this friend by themselves, rather than in a message. */
function useFiles(userId: string) {
  const { gateway } = usePhone();
  const { showNotice } = useOverShell().notices;
  const files = useGatewayValue(gateway, (g) => (g.files.maxBytes() > 0 ? g.files : null));
  return useMemo(
    () => (files ? dmFilesWith(userId, files, showNotice) : undefined),
    [userId, files, showNotice],
  );
}
