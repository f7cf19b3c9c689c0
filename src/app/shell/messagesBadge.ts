// What is unread on the tab of messages. Only conversations that its list shows count: the server may also send counts
// of those with former friends, which nobody could open to read them.
import type { MobileGateway } from '../../phone/mobileGateway';
import { type Counts, sumOf } from '../../vocabulary/chat/unread';

const ofFriends = ({ people }: MobileGateway, counts: Counts): number =>
  sumOf(
    people.friends.map(({ userId }) => userId),
    counts,
  );

const ofGroups = ({ groups }: MobileGateway, counts: Counts): number => sumOf([...groups.all.keys()], counts);

function countSecretUnread(gateway: MobileGateway): number {
  const { secretIdentity, secretDms } = gateway;
  if (!secretIdentity.state?.enabled || !secretDms.state) return 0;
  return ofFriends(gateway, new Map(secretDms.state.threads.map(({ id, unread }) => [id, unread])));
}

export const countUnread = (gateway: MobileGateway): number =>
  ofFriends(gateway, gateway.dms.unread) +
  ofGroups(gateway, gateway.groups.unread) +
  countSecretUnread(gateway);

export const countMentions = (gateway: MobileGateway): number =>
  ofFriends(gateway, gateway.dms.mentionUnread) + ofGroups(gateway, gateway.groups.mentionUnread);
