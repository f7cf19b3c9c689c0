import { expect, test } from 'vitest';
import type { Community } from '../../vocabulary/community/communities';
import { noticeToShow } from './NoticeLine';
import {
  followTimeTap,
  homeCommunity,
  openFriends,
  orderCommunities,
  selectTab,
  settleCommunities,
  showCommunity,
  startShell,
} from './shellView';

const fresh = startShell(null, 'me');

test('the shell comes back to its place for the same person alone', () => {
  const place = { userId: 'me', tab: 'home', homeCommunityId: 'club' } as const;
  expect(startShell(place, 'me')).toEqual({ ...fresh, tab: 'home', homeCommunityId: 'club' });
  expect(startShell(place, 'other')).toEqual(fresh);
  expect(startShell({ ...place, userId: null }, null)).toEqual(fresh);
});

test('a tapped request is prepared for those who decide, each time anew; others see their own time', () => {
  const target = { kind: 'time', communityId: 'works', requestId: 'r1', intent: 'approve' } as const;
  const once = followTimeTap(target, true)(fresh);
  const twice = followTimeTap(target, true)(once);
  const focused = { communityId: 'works', view: 'approvals', focusRequestId: 'r1', focusIntent: 'approve' };
  expect([once.time, twice.time]).toEqual([
    { ...focused, tapSeq: 1 },
    { ...focused, tapSeq: 2 },
  ]);
  expect(followTimeTap(target, false)(fresh).time).toEqual({
    communityId: 'works',
    view: 'home',
    tapSeq: 1,
  });
});

test('friend requests uncover the Friends tab, until the person goes elsewhere', () => {
  const busy = { ...fresh, searchOpen: true, events: { communityId: 'club', focusEventId: null } };
  const asked = openFriends('answer')(openFriends('answer')(busy));
  expect(asked).toEqual({ ...fresh, tab: 'friends', friendsAsked: { to: 'answer', count: 2 } });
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

  const state = { ...showCommunity('middle')(fresh), events: { communityId: 'new', focusEventId: 'e' } };
  expect(settleCommunities(new Set(['new', 'middle']))(state)).toBe(state);
  const left = settleCommunities(new Set(['new']))(state);
  expect([left.tab, left.events, homeCommunity(ordered, left.homeCommunityId)?.id]).toEqual([
    'home',
    state.events,
    'old',
  ]);
  expect(settleCommunities(new Set())(state).events).toBeNull();
});

test('the newer notice shows, and the other one again when it has gone', () => {
  const notice = (text: string | null, raisedAt: number) => ({ notice: text, raisedAt });
  expect([
    noticeToShow(notice('Forwarded', 2), notice('New message', 1)),
    noticeToShow(notice('Forwarded', 2), notice('New message', 3)),
    noticeToShow(notice(null, 2), notice('New message', 1)),
    noticeToShow(notice('Forwarded', 2), notice(null, 3)),
  ]).toEqual(['Forwarded', 'New message', 'New message', 'Forwarded']);
});
