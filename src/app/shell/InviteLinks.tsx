import { type ReactNode, useMemo } from 'react';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { openSecretThread } from '../../state/stores/openSecretThread';
import { type InviteContext, InviteProvider } from '../../ui/community/inviteContext';
import { httpBase } from '../../vocabulary/server';
import type { RootServices } from '../useRootServices';

interface InviteLinksProps {
  readonly services: RootServices;
  readonly children: ReactNode;
}

/** Lets the invites in messages show what they lead to, and lead there. */
export function InviteLinks({ services, children }: InviteLinksProps) {
  const { session, gateway, go, focusCommunity } = services;
  const { serverUrl } = session;
  const inviteInfoByCode = useGatewayValue(gateway, (g) => g.inviteInfoByCode);
  const communities = useGatewayValue(gateway, (g) => g.communities);
  const context = useMemo(
    (): InviteContext => ({
      inviteBase: httpBase(serverUrl),
      inviteInfoByCode,
      ensureInvitePreview: gateway.ensureInvitePreview,
      peekInvite: gateway.peekInvite,
      acceptCommunityInvite: gateway.acceptCommunityInvite,
      isMember: (communityId) => communities.has(communityId),
      openCommunity(communityId) {
        // The community would stay hidden behind the message that leads to it.
        go.closeThread();
        openSecretThread(null);
        focusCommunity(communityId);
      },
    }),
    [serverUrl, inviteInfoByCode, communities, gateway, go, focusCommunity],
  );
  return <InviteProvider value={context}>{children}</InviteProvider>;
}
