import { expect, it } from 'vitest';
import { communityUnreadTotals, unreadBadgeText, unreadSpoken } from './unread';

it('sums the unread messages of a community over its own channels', () => {
  const unread = new Map([
    ['a', 100],
    ['b', 50],
    ['other', 7],
  ]);
  const totals = communityUnreadTotals(['a', 'b', 'c'], unread, new Map([['a', 2]]));
  expect(unreadBadgeText(totals, 99)).toBe('@99+');
  expect(unreadSpoken(totals)).toBe('150 unread, 2 mention you');
  expect(unreadBadgeText({ count: 99, mentions: 0 }, 99)).toBe('99');
});
