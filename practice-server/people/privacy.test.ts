import { afterEach, beforeEach, expect, test } from 'vitest';
import { groupsIn } from '../chats/chatRecords';
import { type Practice, startPractice } from '../practiceDevice';

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(() => practice.end());

test('two people see how far the other has read only while both share it', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  const groupId = [...groupsIn(practice.world).keys()][0]!;
  ada.send('set-read-receipts', { enabled: false });
  ada.send('group-send', { groupId, body: 'Hello', clientNonce: 'g' });
  const { ts } = (await ben.next('group-message')).message;
  for (const [reader, other] of [
    [ada, ben],
    [ben, ada],
  ] as const) {
    other.send('dm-send', { toUserId: reader.id, body: 'Hello', clientNonce: 'd' });
    const { message } = await reader.next('dm');
    reader.send('dm-read', { withUserId: other.id, upToTs: message.ts });
    reader.send('group-read', { groupId, upToTs: ts });
    await reader.settle();
    const heard = await other.settle();
    expect(heard.filter((f) => f.type === 'group-receipt' || f.state === 'read')).toEqual([]);
    other.send('dm-history-req', { withUserId: reader.id });
    expect(await other.next('dm-history')).not.toHaveProperty('readUpTo');
    other.send('group-history-req', { groupId });
    const { reads } = await other.next('group-history');
    expect(reads.map(({ userId }: { userId: string }) => userId)).not.toContain(reader.id);
  }
});

test('a person who hides when they were last here no longer sees it of others', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  ben.close();
  await ada.next('presence', (f) => f.userId === ben.id && f.lastSeen !== null);
  ada.send('set-share-last-seen', { enabled: false });
  const hidden = { userId: ben.id, status: 'offline', lastSeen: null };
  const { friends } = await ada.next('friend-list');
  const { group } = await ada.next('group-upsert');
  for (const people of [friends, group.members]) {
    expect(people).toContainEqual(expect.objectContaining(hidden));
  }
  ada.send('profile-request', { userId: ben.id });
  expect((await ada.next('profile-data')).profile).toMatchObject(hidden);
  (await practice.join('ben')).close();
  expect(await ada.next('presence', (f) => f.status === 'offline')).toMatchObject(hidden);
});

test('mentions by blocked people do not count', async () => {
  const [ada, cleo] = [await practice.join('ada'), await practice.join('cleo')];
  const groupId = [...groupsIn(practice.world).keys()][0];
  const mentions = [{ userId: ada.id, name: 'Ada' }];
  const counts = async () => {
    const { conversations } = await (await practice.join('ada')).next('conversation-list');
    return conversations.find(({ id }: { id: string }) => id === groupId);
  };
  cleo.send('group-send', { groupId, body: '@Ada?', mentions, clientNonce: 'n' });
  await ada.next('group-message');
  const before = await counts();
  expect(before.mentionUnread).toBe(1);
  ada.send('block-user', { userId: cleo.id });
  await ada.settle();
  expect(await counts()).toEqual({ ...before, mentionUnread: 0 });
});
