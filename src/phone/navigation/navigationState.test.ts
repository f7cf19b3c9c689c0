import { expect, test } from 'vitest';
import type { Community } from '../../vocabulary/community/communities';
import {
  AT_START,
  closeThread,
  homeCommunity,
  openCommunity,
  openEvents,
  openFriends,
  openProfile,
  openThread,
  orderCommunities,
  partFrom,
  type Step,
  selectTab,
  setSearch,
  settleCommunities,
  showCommunity,
} from './navigationState';

const after = (...steps: readonly Step[]) => steps.reduce((now, step) => step(now), AT_START);

test('a conversation takes the place of what was open, and closes without a trace', () => {
  const opened = after(
    openThread({ kind: 'group', groupId: 'g' }),
    openProfile({ userId: 'ann', displayName: 'Ann' }),
    openThread({ kind: 'dm', userId: 'ann' }),
  );
  expect(opened).toEqual({ ...AT_START, thread: { kind: 'dm', userId: 'ann' } });
  expect(closeThread(opened)).toEqual(AT_START);
  expect(showCommunity('club')(opened).thread).toEqual(opened.thread);
  expect(openCommunity('club')(opened)).toEqual({ ...AT_START, tab: 'home', homeCommunityId: 'club' });
});

test('parting from a person closes their profile and their conversation, and no other', () => {
  const place = { kind: 'dm', userId: 'ann' } as const;
  const looking = after(openThread(place), openProfile({ userId: 'ann', displayName: 'Ann' }));
  expect(partFrom('ann')(looking)).toEqual(AT_START);
  expect(partFrom('ben')(looking)).toEqual({ ...AT_START, thread: place });
});

test('friend requests uncover the Friends tab, until the person goes elsewhere', () => {
  const asked = after(
    openThread({ kind: 'group', groupId: 'g' }),
    setSearch(true),
    openEvents({ communityId: 'club', focusEventId: null }),
    openFriends('answer'),
    openFriends('answer'),
  );
  expect(asked).toEqual({ ...AT_START, tab: 'friends', friendsAsked: { to: 'answer', count: 2 } });
  expect(selectTab('you')(asked).friendsAsked).toBeNull();
});

test('a community that is gone takes its screens along, and the oldest takes its place', () => {
  const communities = [
    { id: 'new', createdAt: 3 },
    { id: 'old', createdAt: 1 },
    { id: 'middle', createdAt: 2 },
  ] as Community[];
  const ordered = orderCommunities(communities);
  expect(ordered.map(({ id }) => id)).toEqual(['old', 'middle', 'new']);
  expect(homeCommunity(ordered, 'middle')?.id).toBe('middle');
  expect(homeCommunity([], 'middle')).toBeUndefined();

  const shown = after(showCommunity('middle'), openEvents({ communityId: 'new', focusEventId: 'e' }));
  expect(settleCommunities(new Set(['new', 'middle']))(shown)).toBe(shown);
  const left = settleCommunities(new Set(['new']))(shown);
  expect([left.tab, left.events, homeCommunity(ordered, left.homeCommunityId)?.id]).toEqual([
    'home',
    shown.events,
    'old',
  ]);
  expect(settleCommunities(new Set())(shown).events).toBeNull();
});
