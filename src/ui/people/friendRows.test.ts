import { expect, test } from 'vitest';
import { entry, friend } from './doubles/gateway';
import { friendRows, friendSegments } from './friendRows';

const lists = {
  friends: [
    friend('z', 'zoe', { status: 'online' }),
    friend('b', 'Ben'),
    friend('o', 'Örn', { status: 'busy' }),
    friend('a', 'Ann', { status: 'online' }),
    friend('m', 'Mia', { status: 'away' }),
  ],
  incoming: [entry('i', 'In')],
  outgoing: [entry('x', 'Out'), entry('y', 'Out too')],
  blocked: [],
};

test('friends are sorted by presence and name, requests are listed under headings', () => {
  const names = friendRows('friends', lists).map((row) => row.kind === 'friend' && row.person.displayName);
  expect(names).toEqual(['Ann', 'zoe', 'Mia', 'Örn', 'Ben']);
  const pending = friendRows('pending', { ...lists, incoming: [] });
  expect(pending.map((row) => (row.kind === 'heading' ? row.text : row.kind))).toEqual([
    'Sent',
    'outgoing',
    'outgoing',
  ]);
  expect(friendSegments(lists)[1]).toMatchObject({ count: undefined, badge: 1 });
  expect(friendSegments({ ...lists, incoming: [], blocked: [entry('q', 'Q')] }).slice(1)).toEqual([
    { key: 'pending', label: 'Pending', count: 2, badge: 0 },
    { key: 'blocked', label: 'Blocked', count: 1 },
  ]);
});
