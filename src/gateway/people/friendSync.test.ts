import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import { createStore } from '../../state/store';
import type { Frame } from '../../vocabulary/chat/outbox';
import type { MuteEntry } from '../../vocabulary/people/people';
import { createConversationSync } from '../chats/conversationSync';
import { createPendingChanges } from '../pendingChanges';
import { createFriendSync, type FriendSync, presenceFrame } from './friendSync';

let clock: FakeClock;
let sent: Frame[];
let friends: FriendSync;
let pendingChanges: ReturnType<typeof createPendingChanges>;
const onFriendAccepted = vi.fn();
const onFriendOnline = vi.fn();
const send = (frame: Frame) => {
  sent.push(frame);
  return true;
};

beforeEach(() => {
  vi.clearAllMocks();
  clock = createFakeClock();
  sent = [];
  pendingChanges = createPendingChanges();
  friends = createFriendSync({ send, pendingChanges, clock, onFriendAccepted, onFriendOnline });
});

const person = (userId: string, status = 'offline') => ({
  userId,
  status,
  lastSeen: null,
  mobile: false,
  customStatus: null,
});
const list = (more: object) =>
  friends.handle({ type: 'friend-list', friends: [], incoming: [], outgoing: [], blocked: [], ...more });
const presence = (userId: string, status: string, more: object = {}) =>
  friends.handle({ type: 'presence', ...person(userId, status), ...more });

test.each([
  ['busy', 1001, false, { status: 'busy', busyUntil: 1001 }],
  ['busy', 1000, false, { status: 'online' }],
  ['busy', 0, false, { status: 'busy' }],
  ['away', 1001, false, { status: 'away' }],
  ['background', undefined, true, { status: 'background', transfers: true }],
  ['background', undefined, false, { status: 'background' }],
] as const)(
  'the server is told of the presence %s until %s, with transfers %s',
  (status, until, transfers, told) => {
    expect(presenceFrame(status, until, 1000, transfers)).toEqual({ type: 'set-presence', ...told });
  },
);

test('each connection hears the presence of this device again, unless it is plainly online', async () => {
  const told = () => {
    sent.length = 0;
    friends.handle({ type: 'auth-ok' });
    return sent.map(({ type: _, ...rest }) => rest);
  };
  expect(told()).toEqual([]);
  friends.api.setPresence('background', undefined, true);
  expect(told()).toEqual([{ status: 'background', transfers: true }]);
  friends.handle({ type: 'ai-status', presence: 'busy' });
  expect(told()).toEqual([{ status: 'busy' }]);
  // The next account is not Busy because the last one's AI was, but the app is still out of sight.
  friends.reset();
  expect(told()).toEqual([{ status: 'background', transfers: true }]);
  friends.api.setPresence('busy', clock.now() + 1000);
  await clock.advance(1000);
  expect([told(), told()]).toEqual([[{ status: 'online' }], []]);
});

test('an accepted request is reported once, and friends and blockedIds are current at once', () => {
  list({ outgoing: [person('ann')] });
  list({ friends: [person('ann')], blocked: [person('bad')] });
  list({ friends: [person('ann')] });
  expect(onFriendAccepted.mock.calls).toEqual([[person('ann')]]);
  expect([friends.friends().length, friends.blockedIds().size]).toEqual([1, 0]);
});

test('a request that was accepted while its withdrawal waits to be sent is not reported', () => {
  list({ outgoing: [person('ann')] });
  pendingChanges.set([{ type: 'friend-remove', userId: 'ann' }]);
  list({ friends: [person('ann')] });
  expect(onFriendAccepted).not.toHaveBeenCalled();
});

test('presence reaches the list, and only a friend who comes online at a computer is announced', () => {
  list({ friends: [person('ann'), person('ben', 'online')] });
  const before = friends.api.friends;
  presence('stranger', 'offline');
  presence('stranger', 'online');
  presence('ben', 'online');
  expect(friends.api.friends).toBe(before);
  presence('ann', 'online', { mobile: true });
  expect(onFriendOnline).not.toHaveBeenCalled();
  presence('ann', 'offline');
  presence('ann', 'online');
  expect(onFriendOnline.mock.calls).toEqual([[person('ann', 'online')]]);
  expect(friends.api.friends[0]).toEqual(person('ann', 'online'));
});

test('a profile that was looked at keeps up with the person', () => {
  friends.handle({ type: 'profile-data', profile: { ...person('ann', 'online'), mobile: true, bio: 'Hi' } });
  const before = friends.api.profiles;
  presence('ann', 'online', { mobile: true });
  expect(friends.api.profiles).toBe(before);
  presence('ann', 'offline', { lastSeen: 7 });
  expect(friends.api.profiles.get('ann')).toEqual({ ...person('ann'), lastSeen: 7, bio: 'Hi' });
});

test('of somebody who is no friend any more the profile is asked for anew', () => {
  list({ friends: [person('ann'), person('ben')] });
  for (const userId of ['ann', 'ben', 'cleo'])
    friends.handle({ type: 'profile-data', profile: person(userId) });
  sent.length = 0;
  list({ friends: [person('ben')], blocked: [person('ann')] });
  expect([...friends.api.profiles.keys()]).toEqual(['ben', 'cleo']);
  expect(sent).toEqual([{ type: 'profile-request', userId: 'ann' }]);
});

test('an error stays until the next try', () => {
  friends.api.addFriend('Ann#0001');
  friends.handle({ type: 'friend-error', error: 'not-found' });
  friends.api.setBio('Hi');
  expect(friends.api.friendError).toBe('not-found');
  friends.api.blockUser('ann');
  expect(friends.api.friendError).toBeNull();
});

test('mutes pass between the server and the store of this phone', () => {
  const store = createStore<ReadonlyMap<string, number>>(new Map());
  const mutes = {
    ...store,
    applyAll: (all: readonly MuteEntry[]) =>
      store.set(new Map(all.map(({ convoId, mutedUntil }) => [convoId, mutedUntil]))),
    applyOne: (id: string, until: number) => store.set(new Map(store.get()).set(id, until)),
  };
  const sync = createConversationSync({ send, pendingChanges, mutes });
  const list = [{ convoId: 'ann', mutedUntil: 5 }];
  sync.handle({ type: 'conversation-list', conversations: [], mutes: list });
  sync.handle({ type: 'conversation-muted', convoId: 'ben', mutedUntil: 7 });
  sync.api.mute('cleo', 9);
  expect([...sync.api.mutes]).toEqual([
    ['ann', 5],
    ['ben', 7],
    ['cleo', 9],
  ]);
  expect(sent).toEqual([{ type: 'conversation-mute', convoId: 'cleo', mutedUntil: 9 }]);
  // A list that is older than what waits in the outbox.
  const muted = { type: 'conversation-mute', convoId: 'ann', mutedUntil: 11 };
  pendingChanges.set([muted]);
  sync.handle({ type: 'conversation-list', conversations: [], mutes: list });
  expect([...sync.api.mutes]).toEqual([['ann', 11]]);
  sync.dispose();
});
