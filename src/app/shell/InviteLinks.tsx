import { type ReactNode, useMemo } from 'react';
import { openCommunity } from '../../phone/navigation/navigationState';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import { type InviteContext, InviteProvider } from '../../ui/community/inviteContext';
import { httpBase } from '../../vocabulary/server';

/** Provides what invites in messages need to show their community and to open it. */
export function InviteLinks({ children }: { readonly children: ReactNode }) {
  const { session, gateway, navigation } = usePhone();
  const serverUrl = useStore(session, (now) => now.serverUrl);
  const inviteInfoByCode = useGatewayValue(gateway, (g) => g.communities.inviteInfoByCode);
  const communities = useGatewayValue(gateway, (g) => g.communities.all);
  const context = useMemo(
    (): InviteContext => ({
      inviteBase: httpBase(serverUrl),
      inviteInfoByCode,
      ensureInvitePreview: gateway.communities.ensureInvitePreview,
      peekInvite: gateway.communities.peekInvite,
      acceptCommunityInvite: gateway.communities.acceptCommunityInvite,
      isMember: (communityId) => communities.has(communityId),
      openCommunity: (communityId) => navigation.go(openCommunity(communityId)),
    }),
    [serverUrl, inviteInfoByCode, communities, gateway, navigation],
  );
  return <InviteProvider value={context}>{children}</InviteProvider>;
}
