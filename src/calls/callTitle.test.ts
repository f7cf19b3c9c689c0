import { expect, test } from 'vitest';
import { type CallTitleSource, callTitle, type TitledCall } from './callTitle';

const call = { voiceChannel: null, groupCall: null, eventCall: null, withFriend: null };
const gateway = {
  selfId: 'Me',
  communities: { all: new Map([['c', { channels: [{ id: 'lounge', name: 'Lounge' }] }]]) },
  groups: {
    all: new Map([
      ['g', { name: 'Climbers' }],
      [
        'nameless',
        { name: '', members: ['Me', 'Ben', 'Cleo'].map((it) => ({ userId: it, displayName: it })) },
      ],
    ]),
  },
  events: { communityEvents: new Map([['c', [{ id: 'e', title: 'Standup' }]]]) },
} as unknown as CallTitleSource;

test.each<[Partial<TitledCall>, string | null]>([
  [{}, null],
  [{ withFriend: { displayName: 'Ann' } }, 'Ann'],
  [{ voiceChannel: { communityId: 'c', channelId: 'lounge' } }, 'Lounge'],
  [{ voiceChannel: { communityId: 'c', channelId: 'deleted' } }, 'Voice channel'],
  [{ groupCall: { groupId: 'g' } }, 'Climbers'],
  [{ groupCall: { groupId: 'nameless' } }, 'Ben & Cleo'],
  [{ groupCall: { groupId: 'left' } }, 'Group call'],
  [{ eventCall: { communityId: 'c', eventId: 'e' } }, 'Standup'],
  [{ eventCall: { communityId: 'left', eventId: 'e' } }, 'Event call'],
])('%o is titled %s', (patch, title) => {
  expect(callTitle({ ...call, ...patch }, gateway)).toBe(title);
});
