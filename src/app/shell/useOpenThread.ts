import { useMemo } from 'react';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import type { Channel, Community } from '../../vocabulary/community/communities';
import type { Friend, Group } from '../../vocabulary/people/people';

export interface OpenThread {
  readonly dm?: Friend;
  /** The friend whose secret chat is open. */
  readonly secret?: Friend;
  readonly group?: Group;
  readonly channel?: { readonly community: Community; readonly channel: Channel };
}

/** The records of the open conversation; empty if the account doesn't have it. */
export function useOpenThread(): OpenThread {
  const { gateway, navigation } = usePhone();
  const place = useStore(navigation, ({ thread }) => thread);
  const friendId = place?.kind === 'dm' || place?.kind === 'sdm' ? place.userId : null;
  const isSecret = place?.kind === 'sdm';
  const groupId = place?.kind === 'group' ? place.groupId : '';
  const { communityId, channelId } = place?.kind === 'channel' ? place : { communityId: '', channelId: '' };
  const friend = useGatewayValue(gateway, (g) => g.people.friends.find(({ userId }) => userId === friendId));
  const group = useGatewayValue(gateway, (g) => g.groups.all.get(groupId));
  const community = useGatewayValue(gateway, (g) => g.communities.all.get(communityId));
  return useMemo(() => {
    const channel = community?.channels.find(({ id }) => id === channelId);
    return {
      [isSecret ? 'secret' : 'dm']: friend,
      group,
      channel: community && channel && { community, channel },
    };
  }, [friend, isSecret, group, community, channelId]);
}
