import { useMemo } from 'react';
import { openFriends, openProfile, openThread, setSearch } from '../../../phone/navigation/navigationState';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { useStore } from '../../../state/hooks/useStore';
import { MessagesScreen } from '../../../ui/messages/inbox/MessagesScreen';
import { secretThreadsOf } from '../secretThreadsOf';
import { useCalling } from '../useCalling';

const NONE_LOADED = new Map<string, never>();

/** Undefined while secret chats are off. */
function useSecretConversations() {
  const { gateway, navigation } = usePhone();
  const threads = useGatewayValue(gateway, secretThreadsOf);
  const byPeer = useGatewayValue(gateway, (g) => g.secretDms.state?.byPeer) ?? NONE_LOADED;
  return useMemo(() => {
    const open = (userId: string) => navigation.go(openThread({ kind: 'sdm', userId }));
    return threads && { threads, byPeer, open };
  }, [threads, byPeer, navigation]);
}

export function MessagesView() {
  const { session, gateway, navigation } = usePhone();
  const { go } = navigation;
  const { callBusy, joinDmCall, joinGroupCall } = useCalling();
  const canSearch = useGatewayValue(gateway, (g) => g.features.search === true);
  return (
    <MessagesScreen
      selfUserId={useStore(session, ({ self }) => self?.id ?? null)}
      gateway={gateway}
      secret={useSecretConversations()}
      callBusy={callBusy}
      onJoin={joinDmCall}
      onJoinGroup={joinGroupCall}
      onOpenSearch={canSearch ? () => go(setSearch(true)) : undefined}
      onOpenDm={({ userId }) => go(openThread({ kind: 'dm', userId }))}
      onOpenGroup={({ id }) => go(openThread({ kind: 'group', groupId: id }))}
      onOpenProfile={(profile) => go(openProfile(profile))}
      onFindFriends={() => go(openFriends('add'))}
    />
  );
}
