import { expect, test } from 'vitest';
import { startTestPhone } from '../../../phone/doubles/phone';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { createStore } from '../../../state/store';
import { channelConversation } from '../../community/channelConversation';
import type { Conversation } from '../../thread/conversation';
import { isGoneFromWindow } from '../../thread/list/loadedWindow';
import { dmConversation } from './dmConversation';
import { groupConversation } from './groupConversation';

const person = (userId: string) => ({
  userId,
  displayName: userId,
  username: `${userId}#0001`,
  discriminator: '0001',
  status: 'online',
  lastSeen: null,
  customStatus: null,
  roleIds: [],
});
const people = [person('me'), person('ann'), person('ben')];
const message = (place: object) => ({ id: '1', ts: 1, fromUserId: 'ann', body: 'Hi', ...place });
const place = { communityId: 'c', channelId: 'h' };
const bot = {
  botId: 'w',
  name: 'Weather',
  permissions: 1,
  commandChannelIds: ['h'],
  commands: [{ name: 'sun', description: '' }],
};

const account = [
  {
    type: 'friend-list',
    friends: [person('ann'), person('ben')],
    incoming: [],
    outgoing: [],
    blocked: [person('eve')],
  },
  { type: 'group-upsert', group: { id: 'g', name: 'Crew', ownerId: 'me', members: people } },
  {
    type: 'community-list',
    communities: [
      {
        id: 'c',
        name: 'Club',
        ownerId: 'ann',
        channels: [{ id: 'h', name: 'harbour', kind: 'text', position: 1 }],
        roles: [],
        bots: [bot],
        myPerms: { community: 0, channels: { h: -1 } },
      },
    ],
  },
  { type: 'community-roster', communityId: 'c', members: people },
  {
    type: 'dm-history',
    withUserId: 'ann',
    messages: [message({ toUserId: 'me' })],
    hasMore: false,
    readUpTo: 1,
  },
  {
    type: 'group-history',
    groupId: 'g',
    messages: [message({ groupId: 'g' })],
    hasMore: false,
    reads: [{ userId: 'ben', upToTs: 1 }],
  },
  { type: 'channel-history', ...place, messages: [message(place)], hasMore: false },
  { type: 'dm-typing', fromUserId: 'ann', isTyping: true },
  { type: 'group-typing', groupId: 'g', fromUserId: 'ann', isTyping: true },
  { type: 'channel-typing', ...place, fromUserId: 'ann', isTyping: true },
];

const given = { selfUserId: 'me', onOpenProfile() {}, onForward() {} };

const kinds: Record<string, (gateway: MobileGateway) => Conversation> = {
  direct: (gateway) =>
    dmConversation(
      createStore({ ...given, gateway, friend: gateway.people.friends.find((one) => one.userId === 'ann')! }),
    ),
  group: (gateway) =>
    groupConversation(createStore({ ...given, gateway, group: gateway.groups.all.get('g')! })),
  channel(gateway) {
    const community = gateway.communities.all.get('c')!;
    return channelConversation(
      createStore({ ...given, gateway, community, channel: community.channels[0]! }),
    );
  },
};

/** All values of a conversation and of its parts, by their path. */
function contentOf(conversation: Conversation): Map<string, unknown> {
  const found = new Map<string, unknown>();
  for (const [part, held] of Object.entries(conversation)) {
    found.set(part, held);
    if (held === null || typeof held !== 'object' || Array.isArray(held)) continue;
    for (const [name, value] of Object.entries(held)) found.set(`${part}.${name}`, value);
  }
  return found;
}

test.each(Object.entries(kinds))(
  'a %s conversation returns identical values while only other conversations change',
  async (_, open) => {
    const { phone, signIn, deliver } = await startTestPhone();
    await signIn();
    deliver(...account);
    const conversation = open(phone.gateway);
    const before = contentOf(conversation);
    expect(before.get('people.typingNames')).toEqual(['ann']);
    deliver(
      { type: 'dm-typing', fromUserId: 'ben', isTyping: true },
      { type: 'presence', userId: 'ben', status: 'away' },
      // The server sends the whole list of friends again when one of them changes.
      account[0]!,
    );
    const after = contentOf(conversation);
    expect([...before.keys()].filter((name) => before.get(name) !== after.get(name))).toEqual([]);
  },
);

test('a message that arrives before the history tells neither that it is loaded nor that others were deleted', async () => {
  const { phone, signIn, deliver } = await startTestPhone();
  await signIn();
  deliver(account[0]!, { type: 'dm', message: message({ toUserId: 'me' }) });
  const { history } = kinds.direct!(phone.gateway);
  expect([history.messages.length, history.isLoaded]).toEqual([1, false]);
  // A draft may hold a reply to an older message, or an edit of it.
  expect(isGoneFromWindow({ id: '0', ts: 0 }, history)).toBe(false);
  deliver({ type: 'dm-history', withUserId: 'ann', messages: [], hasMore: false });
  expect(history.isLoaded).toBe(true);
});
