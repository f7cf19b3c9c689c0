import { useEffect, useMemo, useRef } from 'react';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { useStore } from '../../state/hooks/useStore';
import { openSecretThread, secretThreadStore } from '../../state/stores/openSecretThread';
import type { Channel, Community } from '../../vocabulary/community/communities';
import type { Friend, Group } from '../../vocabulary/people/people';
import type { OpenPlaces } from './useOpenPlaces';

export interface OpenThread {
  readonly secret?: Friend;
  readonly dm?: Friend;
  readonly group?: Group;
  readonly channel?: { readonly community: Community; readonly channel: Channel };
}

/** The friend of the open secret chat, which closes for good when it can be shown no longer. */
function useSecretFriend(gateway: MobileGateway, secretOn: boolean): Friend | undefined {
  const peer = useStore(secretThreadStore);
  const friend = useGatewayValue(gateway, (g) =>
    secretOn ? g.friends.find(({ userId }) => userId === peer) : undefined,
  );
  const shown = useRef<string | null>(null);
  useEffect(() => {
    if (friend) shown.current = friend.userId;
    else if (peer !== null && shown.current === peer) openSecretThread(null);
  }, [friend, peer]);
  return friend;
}

/** The records of what is open, as far as the account has them: one that it has not shows nothing. */
export function useOpenThread(gateway: MobileGateway, places: OpenPlaces, secretOn: boolean): OpenThread {
  const secret = useSecretFriend(gateway, secretOn);
  const dm = useGatewayValue(gateway, (g) => g.friends.find(({ userId }) => userId === places.dm));
  const group = useGatewayValue(gateway, (g) => g.groups.get(places.group ?? ''));
  const { communityId = '', channelId } = places.channel ?? {};
  const community = useGatewayValue(gateway, (g) => g.communities.get(communityId));
  return useMemo(() => {
    const channel = community?.channels.find(({ id }) => id === channelId);
    return { secret, dm, group, channel: community && channel && { community, channel } };
  }, [secret, dm, group, community, channelId]);
}
