// What is unread on the tab of messages. Only conversations that its list shows count: the server may also send counts
// of those with former friends, which nobody could open to read them.
import type { MobileGateway } from '../../phone/mobileGateway';

type Counts = ReadonlyMap<string, number>;

const sumOf = (ids: readonly string[], counts: Counts): number =>
  ids.reduce((sum, id) => sum + (counts.get(id) ?? 0), 0);

const friendIds = ({ people }: MobileGateway) => people.friends.map(({ userId }) => userId);
const groupIds = ({ groups }: MobileGateway) => [...groups.all.keys()];

function countSecretUnread(gateway: MobileGateway): number {
  const { secretIdentity, secretDms } = gateway;
  if (!secretIdentity.state?.enabled || !secretDms.state) return 0;
  return sumOf(friendIds(gateway), new Map(secretDms.state.threads.map(({ id, unread }) => [id, unread])));
}

export const countUnread = (gateway: MobileGateway): number =>
  sumOf(friendIds(gateway), gateway.dms.unread) +
  sumOf(groupIds(gateway), gateway.groups.unread) +
  countSecretUnread(gateway);

export const countMentions = (gateway: MobileGateway): number =>
  sumOf(friendIds(gateway), gateway.dms.mentionUnread) +
  sumOf(groupIds(gateway), gateway.groups.mentionUnread);
