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

test('senders are people, bots, or what is left of them', () => {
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
  expect(senderAuthor('blank')).toEqual({ name: 'Someone', isBot: false });
  expect([senderAuthor('me').name, resolveAuthor('me').name, resolveAuthor('ann').name]).toEqual([
    'Myself',
    'You',
    'Ann',
  ]);
  const typing = { me: true, ann: true, 'bot:poll': true, blank: false, gone: true };
  expect(typingNames(new Map(Object.entries(typing)))).toEqual(['Ann', 'Pollster (bot)', 'Someone']);
});

test('the others and the bots can be mentioned, oneself not', () => {
  const found = mentionCandidates(people).map(({ userId, kind }) => [userId, kind]);
  expect(found).toEqual([
    ['ann', undefined],
    ['blank', undefined],
    ['poll', 'bot'],
  ]);
});

test('a face is a name and a picture, not a presence', () => {
  expect(sameFaces([ann], [{ ...ann, status: 'away', lastSeen: 5 }])).toBe(true);
  expect(sameFaces([ann], [{ ...ann, displayName: 'Anna' }])).toBe(false);
  expect(sameFaces([ann], [{ ...ann, avatarUrl: 'https://x.example/a' }])).toBe(false);
  expect(sameFaces([ann], [ann, ann])).toBe(false);
});
