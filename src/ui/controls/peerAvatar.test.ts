import { expect, test } from 'vitest';
import { type PeerAvatarSources, peerAvatar } from './peerAvatar';

const person = (userId: string, displayName: string, avatarUrl = '') => ({ userId, displayName, avatarUrl });

const sources: PeerAvatarSources = {
  self: { id: 'me', displayName: 'Me', avatarAccent: 'ocean' },
  friends: [person('f', 'Friend', 'https://a/f')],
  groups: new Map([['g', { members: [person('me', 'Not me'), person('f', 'Old'), person('m', 'Member')] }]]),
  communityRosters: new Map([
    [
      'c',
      new Map([
        ['r', person('r', '')],
        ['m', person('m', 'Roster')],
      ]),
    ],
  ]),
};

test.each([
  ['me', { seed: 'me', accent: 'ocean', name: 'Me' }],
  ['f', { seed: 'f', avatarUrl: 'https://a/f', name: 'Friend' }],
  ['m', { seed: 'm', name: 'Member' }],
  ['r', { seed: 'r' }],
  ['stranger', { seed: 'stranger' }],
  ['', { seed: 'room-1' }],
  [undefined, { seed: 'room-1' }],
])('the picture and name of %s come from the first source that has them', (userId, expected) => {
  expect(peerAvatar(userId, 'room-1', sources)).toEqual(expected);
});
