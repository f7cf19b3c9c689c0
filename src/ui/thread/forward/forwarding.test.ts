import { expect, test } from 'vitest';
import { refOf } from '../../../vocabulary/chat/places';
import type { Community } from '../../../vocabulary/community/communities';
import { PERM } from '../../../vocabulary/community/permissions';
import type { Friend, Group } from '../../../vocabulary/people/people';
import { buildForwardDestinations, filterForwardDestinations } from './forwarding';

const channel = (id: string, kind = 'text') => ({ id, name: id, kind });
const destinations = buildForwardDestinations({
  selfId: 'me',
  friends: [{ userId: 'ann', displayName: 'Ann' } as Friend],
  groups: [
    {
      id: 'g',
      name: '',
      members: [{ userId: 'me' }, { userId: 'bob', displayName: 'Bob' }],
    } as unknown as Group,
  ],
  communities: [
    {
      id: 'c',
      name: 'My Team',
      channels: [channel('news'), channel('general'), channel('talk', 'voice'), channel('secret')],
      myPerms: {
        community: PERM.VIEW | PERM.POST,
        channels: new Map([
          ['news', PERM.VIEW],
          ['secret', PERM.POST],
        ]),
      },
    } as unknown as Community,
  ],
});

test('a message can go to friends, groups and the channels one may write in', () => {
  expect(destinations.map(({ place, name, subtitle }) => [refOf(place), name, subtitle])).toEqual([
    ['dm:ann', 'Ann', undefined],
    ['group:g', 'Bob', '2 members'],
    ['chan:general', 'general', 'My Team'],
  ]);
});

test('a search looks at names and places', () => {
  const found = (query: string) =>
    filterForwardDestinations(destinations, query).map(({ place }) => place.id);
  expect([' TÉAM ', 'b', '  ', 'x'].map(found)).toEqual([['general'], ['g'], ['ann', 'g', 'general'], []]);
});
