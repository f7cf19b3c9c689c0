import { expect, test } from 'vitest';
import type { Community } from '../../vocabulary/community/communities';
import { PERM } from '../../vocabulary/community/permissions';
import type { GroupMember } from '../../vocabulary/people/people';
import type { AiDraft, ConversationTarget } from './records';
import { aiDraftsFor, aiDraftWhere, aiPlaceChoices, aiReachCompare, aiReachRowView } from './views';

const POSTING = PERM.VIEW | PERM.POST;
const channel = (id: string, kind: 'text' | 'voice' = 'text') => ({ id, name: id, kind, position: 0 });
const communities = new Map([
  [
    'k',
    {
      id: 'k',
      name: 'Choir',
      channels: [{ ...channel('songs'), aiPosts: true }, channel('rules'), channel('stage', 'voice')],
      myPerms: { community: POSTING, channels: new Map([['rules', PERM.VIEW]]) },
    } as Partial<Community> as Community,
  ],
]);
const member = (userId: string, displayName: string) => ({ userId, displayName }) as GroupMember;
const members = [member('me', 'Me'), member('ann', 'Ann')];
const groups = new Map([
  ['g', { id: 'g', name: 'Walkers', ownerId: 'me', members }],
  ['h', { id: 'h', name: '', ownerId: 'me', members }],
]);

test('an AI can be let into groups, and into text channels where the person may post', () => {
  expect(aiPlaceChoices(groups, communities, 'me')).toEqual([
    { ref: { kind: 'group', groupId: 'h' }, name: 'Ann', allowsAi: false },
    {
      ref: { kind: 'channel', communityId: 'k', channelId: 'songs' },
      name: 'Choir / #songs',
      allowsAi: true,
    },
    { ref: { kind: 'group', groupId: 'g' }, name: 'Walkers', allowsAi: false },
  ]);
});

test.each<[ConversationTarget, string]>([
  [{ kind: 'dm', userId: 'gone' }, 'a friend'],
  [{ kind: 'group', groupId: 'h' }, 'Ann'],
  [{ kind: 'group', groupId: 'gone' }, 'a group'],
  [{ kind: 'channel', communityId: 'k', channelId: 'rules' }, 'Choir / #rules'],
  [{ kind: 'channel', communityId: 'k', channelId: 'gone' }, 'a channel'],
])('a draft for %o goes to %s', (target, where) => {
  expect(aiDraftWhere({ target } as AiDraft, [], groups, communities, 'me')).toBe(where);
});

test('the drafts of a channel are found whatever community they name', () => {
  const target = { kind: 'channel', communityId: 'k', channelId: 'songs' } as const;
  const drafts = [{ target }, { target: { kind: 'group', groupId: 'songs' } }] as AiDraft[];
  expect(aiDraftsFor(drafts, { ...target, communityId: 'other' })).toEqual([{ target }]);
});

test.each([
  ['ask', undefined, { text: 'Will be asked first', refused: false, canAsk: true }],
  ['ask', { outcome: 'refused', message: 'Later' }, { text: 'Later', refused: true, canAsk: true }],
  ['ask', { outcome: 'refused', final: true }, { text: 'Will be asked first', refused: true, canAsk: false }],
  [
    'declined',
    { outcome: 'refused', message: 'No' },
    { text: 'Declined your AI', refused: false, canAsk: false },
  ],
] as const)('a friend in reach "%s" with answer %o', (status, result, view) => {
  expect(aiReachRowView(status, result)).toEqual(view);
});

test('friends in reach come first, unknown states last, equals by name', () => {
  const rows = ['new B', 'ask C', 'ask a', 'can_message Z'].map((row) => {
    const [status, name] = row.split(' ') as [string, string];
    return { status, name };
  });
  expect(rows.sort(aiReachCompare).map(({ name }) => name)).toEqual(['Z', 'a', 'C', 'B']);
});
