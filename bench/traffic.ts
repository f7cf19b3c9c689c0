// The frames that a busy account receives in a day: from 200 friends, in 30 groups, and in 5 communities of 20 channels
// and 400 members, of whom every fourth is in two of them.
import type { Frame } from '../src/vocabulary/chat/outbox';

export const ME = 'u-me';
const PEOPLE = 1600;
const FRIENDS = 200;
const GROUPS = 30;
const COMMUNITIES = 5;
const CHANNELS = 20;
const MEMBERS = 400;
/** A phone loses its connection now and then, and gets all lists again after it. */
const FRAMES_A_CONNECTION = 3000;
const START = Date.UTC(2026, 0, 5, 9);

const range = <T>(count: number, make: (n: number) => T): T[] =>
  Array.from({ length: count }, (_, n) => make(n));

/** Random numbers that are the same on each run. */
function createDice(seed: number) {
  let state = seed;
  const roll = (sides: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
  return { roll, pick: <T>(list: readonly T[]): T => list[roll(list.length)]! };
}
const { roll, pick } = createDice(1);

const newId = () => range(20, () => roll(36).toString(36)).join('');

const people = range(PEOPLE, (n) => ({
  userId: newId(),
  username: `Person ${n}#${String(n).padStart(4, '0')}`,
  displayName: `Person ${n}`,
  discriminator: String(n).padStart(4, '0'),
  avatarAccent: 'teal',
  status: 'online',
  lastSeen: START,
  mobile: n % 2 === 0,
  customStatus: n % 5 === 0 ? { emoji: '🎧', text: 'Deep in work', expiresAt: null } : null,
}));
const friends = people.slice(0, FRIENDS);
export const friendIds = friends.map((f) => f.userId);

const groups = range(GROUPS, (n) => ({
  id: newId(),
  name: `Group ${n}`,
  ownerId: ME,
  members: range(8, () => pick(friends)),
}));

const communities = range(COMMUNITIES, (n) => ({
  id: newId(),
  name: `Community ${n}`,
  ownerId: ME,
  channels: range(CHANNELS, (at) => ({ id: newId(), name: `channel-${at}`, kind: 'text', position: at })),
  roles: [],
  myPerms: { community: 1, channels: {} },
}));
const rosters = communities.map((community, n) => ({
  type: 'community-roster',
  communityId: community.id,
  members: range(MEMBERS, (at) => ({ ...people[n * 300 + at], roleIds: [] })),
}));

const SENTENCES = [
  'Sounds good, see you there.',
  'Can somebody look at the numbers before the meeting? I think the second column is off by one week.',
  'Ha!',
  'I moved the appointment to Thursday at ten. The room is the same as last time, and the invitation has the link for everybody who joins from home.',
  'On my way 🚲',
];

let spoken = 0;
const now = () => START + spoken * 1000;

export function messageFrom(fromUserId: string, place: object) {
  spoken++;
  return { id: newId(), fromUserId, body: pick(SENTENCES), ...place, ts: now() };
}

/** A message from a friend: some answer another one, and a few have a picture. */
function messageOfSomebody(place: object) {
  const message = messageFrom(pick(friendIds), place);
  const replyTo = { id: newId(), fromUserId: pick(friendIds), body: pick(SENTENCES) };
  const picture = {
    mediaId: newId(),
    kind: 'image',
    mime: 'image/jpeg',
    name: 'IMG_20260105_093012.jpg',
    bytes: 1_482_113,
    sha256: range(64, () => roll(16).toString(16)).join(''),
    w: 3024,
    h: 4032,
    blurhash: '1QcSHQRnh493V4dIh4eXh1h4kJUI',
    retention: '30d',
  };
  return {
    ...message,
    ...(roll(6) === 0 ? { replyTo } : {}),
    ...(roll(20) === 0 ? { attachments: [picture] } : {}),
  };
}

/** The frames that a device gets when it signs in. */
export function welcome(): Frame[] {
  const conversations = [...friendIds, ...groups.map((g) => g.id)].map((id, n) => ({
    kind: n < FRIENDS ? 'dm' : 'group',
    id,
    unread: 0,
    mentionUnread: 0,
    lastActivityTs: now(),
    lastMessage: { body: pick(SENTENCES), fromUserId: id },
  }));
  return [
    { type: 'auth-ok', self: { id: ME }, features: { chatSendNonce: true, jumpToMessage: true } },
    { type: 'friend-list', friends, incoming: [], outgoing: [], blocked: [] },
    { type: 'group-list', groups },
    { type: 'community-list', communities },
    { type: 'conversation-list', conversations, mutes: [] },
    { type: 'ai-permissions', permissions: [] },
  ];
}

/** The frames that the screens of the communities request when they are first opened. */
export const openCommunities = (): Frame[] => rosters;

const inGroup = () => ({ groupId: pick(groups).id });
const inChannel = () => {
  const { id, channels } = pick(communities);
  return { communityId: id, channelId: pick(channels).id };
};
/** The latest messages, which most reactions and edits concern. */
const lastSaid: { messageId: string; groupId: string }[] = [];
const justSaid = () =>
  lastSaid[Math.max(0, lastSaid.length - 1 - roll(20))] ?? { messageId: '', groupId: '' };

const mix: readonly (readonly [share: number, make: () => Frame])[] = [
  [22, () => ({ type: 'channel-message', message: messageOfSomebody(inChannel()) })],
  [
    14,
    () => {
      const place = inGroup();
      const message = messageOfSomebody(place);
      lastSaid.push({ messageId: message.id, ...place });
      return { type: 'group-message', message };
    },
  ],
  [10, () => ({ type: 'dm', message: messageOfSomebody({ toUserId: ME }) })],
  [
    18,
    () => {
      const { userId, mobile, customStatus } = pick(people);
      const status = pick(['online', 'away', 'offline']);
      return { type: 'presence', userId, status, lastSeen: now(), mobile, customStatus };
    },
  ],
  [8, () => ({ type: 'dm-typing', fromUserId: pick(friendIds), isTyping: roll(2) === 0 })],
  [6, () => ({ type: 'group-typing', ...inGroup(), fromUserId: pick(friendIds), isTyping: roll(2) === 0 })],
  [
    6,
    () => ({ type: 'channel-typing', ...inChannel(), fromUserId: pick(friendIds), isTyping: roll(2) === 0 }),
  ],
  [8, () => ({ type: 'group-receipt', ...inGroup(), userId: pick(friendIds), upToTs: now() })],
  [5, () => ({ type: 'group-reaction', ...justSaid(), userId: pick(friendIds), emoji: '👍', add: true })],
  [2, () => ({ type: 'group-edited', ...justSaid(), body: pick(SENTENCES), editedAt: now(), mentions: [] })],
  [
    1,
    () => ({
      type: 'dm-history',
      withUserId: pick(friendIds),
      messages: range(50, () => messageOfSomebody({ toUserId: ME })),
      hasMore: true,
    }),
  ],
];
const shares = mix.flatMap(([share, make]) => range(share, () => make));

/** That many frames as JSON texts, as they arrive on the socket. */
export function createTraffic(count: number): string[] {
  const frames: Frame[] = [];
  while (frames.length < count) {
    if (frames.length % FRAMES_A_CONNECTION === 0) frames.push(...welcome());
    frames.push(pick(shares)());
  }
  return frames.slice(0, count).map((frame) => JSON.stringify(frame));
}
