// What is unread on the tab of messages. Only conversations that its list shows count: the server may also send counts
// of those with former friends, which nobody could open to read them.
import type { MobileGateway } from '../../phone/mobileGateway';
import { derived } from '../../state/live';
import { type Counts, sumOf } from '../../vocabulary/chat/unread';
import { secretThreadsOf } from './secretThreadsOf';

type Friends = MobileGateway['people']['friends'];
type Groups = MobileGateway['groups']['all'];
type SecretThreads = NonNullable<ReturnType<typeof secretThreadsOf>>;

const idsOf = (friends: Friends) => friends.map(({ userId }) => userId);

const sumOfShown = (friends: Friends, groups: Groups, ofFriends: Counts, ofGroups: Counts): number =>
  sumOf(idsOf(friends), ofFriends) + sumOf([...groups.keys()], ofGroups);

const sumOfSecret = (friends: Friends, threads: SecretThreads): number =>
  sumOf(idsOf(friends), new Map(threads.map(({ id, unread }) => [id, unread])));

/** Adds up anew only what has changed, as both counts are read with every frame of the server. */
export function createMessagesBadge() {
  const unreadOf = derived(sumOfShown);
  const mentionsOf = derived(sumOfShown);
  const secretUnreadOf = derived(sumOfSecret);
  return {
    countUnread(gateway: MobileGateway): number {
      const { people, groups, dms } = gateway;
      const threads = secretThreadsOf(gateway);
      const shown = unreadOf(people.friends, groups.all, dms.unread, groups.unread);
      return threads ? shown + secretUnreadOf(people.friends, threads) : shown;
    },
    countMentions: ({ people, groups, dms }: MobileGateway): number =>
      mentionsOf(people.friends, groups.all, dms.mentionUnread, groups.mentionUnread),
  };
}
