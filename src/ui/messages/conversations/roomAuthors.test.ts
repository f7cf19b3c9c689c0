import { expect, test } from 'vitest';
import type { CommunityBot } from '../../../vocabulary/community/communities';
import type { GroupMember } from '../../../vocabulary/people/people';
import { mentionCandidates, roomAuthors, sameFaces } from './roomAuthors';

const member = (userId: string, displayName: string, more: Partial<GroupMember> = {}): GroupMember => ({
  userId,
  displayName,
  discriminator: '0001',
  status: 'online',
  lastSeen: null,
  customStatus: null,
  ...more,
});
const ann = member('ann', 'Ann');
const bot: CommunityBot = { botId: 'poll', name: 'Pollster', permissions: 1 };
const people = { members: [ann, member('me', 'Myself'), member('blank', '')], bots: [bot], selfUserId: 'me' };

test('senders have the names of people and bots, and a substitute once they are gone', () => {
  const { senderAuthor, resolveAuthor, typingNames } = roomAuthors(people);
  expect(senderAuthor('ann')).toMatchObject({
    name: 'Ann',
    isBot: false,
    discriminator: '0001',
    profile: ann,
  });
  expect(senderAuthor('poll', 'bot')).toMatchObject({ name: 'Pollster', isBot: true });
  expect(senderAuthor('gone', 'bot')).toEqual({ name: 'Deleted bot', isBot: true, nameSaysBot: true });
  expect(senderAuthor('gone')).toEqual({ name: 'Someone', isBot: false });
  expect(roomAuthors({ ...people, friendOf: () => ann }).senderAuthor('gone').name).toBe('Ann');
  expect(senderAuthor('blank')).toEqual({ name: 'Someone', isBot: false });
  expect([senderAuthor('me').name, resolveAuthor('me').name, resolveAuthor('ann').name]).toEqual([
    'Myself',
    'You',
    'Ann',
  ]);
  const typing = { me: true, ann: true, 'bot:poll': true, blank: false, gone: true };
  const namesBut = (...blocked: string[]) => typingNames(new Map(Object.entries(typing)), new Set(blocked));
  expect(namesBut()).toEqual(['Ann', 'Pollster (bot)', 'Someone']);
  expect(namesBut('ann', 'gone')).toEqual(['Pollster (bot)']);
});

test('other members and bots can be mentioned, and people of the same name show their number', () => {
  const ben = member('ben', 'Ben', { discriminator: '0002' });
  const members = [...people.members, ben, member('ben2', 'ben'), member('bad', 'Ann')];
  const found = mentionCandidates({ ...people, members }, new Set(['bad']));
  expect(found.map(({ userId, kind, tag }) => [userId, kind ?? tag])).toEqual([
    ['ann', undefined],
    ['blank', undefined],
    ['ben', '#0002'],
    ['ben2', '#0001'],
    ['poll', 'bot'],
  ]);
});

test("a change of presence alone doesn't count as a change of faces", () => {
  expect(sameFaces([ann], [{ ...ann, status: 'away', lastSeen: 5 }])).toBe(true);
  expect(sameFaces([ann], [{ ...ann, displayName: 'Anna' }])).toBe(false);
  expect(sameFaces([ann], [{ ...ann, avatarUrl: 'https://x.example/a' }])).toBe(false);
  expect(sameFaces([ann], [ann, ann])).toBe(false);
});
