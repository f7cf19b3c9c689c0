import { expect, test } from 'vitest';
import type { UserProfile } from '../../../vocabulary/people/people';
import { entry, friend } from '../doubles/gateway';
import { mutualsCaption, profileRelationship, resolveProfileCard } from './profileCard';

const profile: UserProfile = {
  ...entry('a', 'Ann Now', '0002'),
  status: 'offline',
  lastSeen: 0,
  customStatus: null,
  mobile: false,
};

test.each([
  ['a friend', { relationship: 'friend' }, 'Online on phone'],
  ['a friend, offline ourselves', { relationship: 'friend', presenceKnown: false }, undefined],
  ['a stranger', { relationship: 'none' }, 'Not in your friends'],
  ['who asked us', { relationship: 'incoming' }, 'Sent you a friend request'],
  ['who is blocked', { relationship: 'blocked' }, 'Blocked'],
  ['a stranger whose record came', { relationship: 'none', profile }, 'Last seen 5m ago'],
] as const)('the line below the name of %s', (_, input, subLabel) => {
  const fallback = friend('a', 'Ann', { status: 'online', mobile: true, avatarUrl: 'old' });
  const card = resolveProfileCard({ fallback, now: 5 * 60_000, ...input });
  expect(card.subLabel).toBe(subLabel);
  // A picture missing from the server's record was removed; an older one isn't shown.
  expect(card.avatarUrl).toBe('profile' in input ? undefined : 'old');
});

test('somebody in several lists has the relationship that matters most', () => {
  const ann = friend('a', 'Ann');
  const all = { friends: [ann], incoming: [ann], outgoing: [ann], blocked: [ann] };
  expect(profileRelationship('a', 'a', all)).toBe('self');
  expect(profileRelationship('a', null, all)).toBe('friend');
  expect(profileRelationship('a', '', { ...all, friends: [] })).toBe('incoming');
  expect(profileRelationship('b', 'a', all)).toBe('none');
});

test("one's own profile shows no friends in common", () => {
  const known = { ...profile, mutualCount: 1, mutuals: [entry('b', 'Ben')] };
  const countFor = (relationship: 'self' | 'friend') =>
    resolveProfileCard({ profile: known, fallback: profile, relationship, now: 0 }).mutualCount;
  expect([countFor('self'), countFor('friend')]).toEqual([0, 1]);
});

test('friends in common are described in words', () => {
  const mutuals = ['Ivo', 'Tom', 'Zoe'].map((displayName) => ({ userId: displayName, displayName }));
  expect([
    mutualsCaption(7, mutuals),
    mutualsCaption(2, mutuals),
    mutualsCaption(1, []),
    mutualsCaption(0, mutuals),
  ]).toEqual(['7 mutual friends · Ivo, Tom +5', '2 mutual friends · Ivo, Tom', '1 mutual friend', '']);
});
