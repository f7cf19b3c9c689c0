import { afterEach, beforeEach, expect, test } from 'vitest';
import { AI_CAP_ALL } from '../../src/vocabulary/aiTexts';
import { handleOf } from '../people/accounts';
import { type Practice, startPractice } from '../practiceDevice';
import { actAsAi } from './aiActing';
import { writeAsAi } from './aiWriting';

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(() => practice.end());

const write = (secret: string, name: string, body: string) =>
  writeAsAi(secret, handleOf(practice.world.accounts.get(practice.userId(name))!), body, practice.server.hub);

async function withToken() {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  ada.send('ai-token-create', { name: 'Helper' });
  const { token, secret } = await ada.next('ai-token-created');
  expect(JSON.stringify(token)).not.toContain(secret);
  return { ada, ben, token, secret };
}

test("a friend is asked first, and gets what waited once the friend's AI is allowed", async () => {
  const { ada, ben, secret } = await withToken();
  expect(write(secret, 'ben', 'Lunch at noon?').outcome).toBe('held');
  const { permissions } = await ben.next('ai-permissions', (f) => f.permissions.length > 0);
  expect(permissions).toMatchObject([{ fromUserId: ada.id, state: 'pending', held: 1 }]);
  const answer = { fromUserId: ada.id, allow: true, expect: 'pending' };
  // An answer to a request that the person did not see changes nothing.
  ben.send('ai-permission-set', { ...answer, expectAt: 1 });
  expect((await ben.next('ai-permissions')).permissions[0].state).toBe('pending');
  ben.send('ai-permission-set', { ...answer, expectAt: permissions[0].requestedAt });
  const tagged = { body: 'Lunch at noon?', ai: { tokenName: 'Helper' } };
  expect((await ben.next('dm')).message).toMatchObject(tagged);
  ada.send('ai-token-list-req', { watch: true });
  expect((await ada.next('ai-activity')).entries).toMatchObject([{ kind: 'dm-held', target: 'Ben' }]);
  expect((await ada.next('ai-reach')).friends).toContainEqual({ userId: ben.id, status: 'can_message' });
});

test('a token writes only where its owner lets it, and a draft only with a tap', async () => {
  const { ada, ben, token, secret } = await withToken();
  const settings = { tokenId: token.id, caps: 1, places: [], seq: 1 };
  ada.send('ai-token-update', { ...settings, askFirst: false, recipients: [practice.userId('cleo')] });
  await ada.next('ai-token-updated');
  expect(write(secret, 'ben', 'Hi').outcome).toBe('refused');
  ada.send('ai-token-update', { ...settings, askFirst: true, recipients: null });
  await ada.next('ai-token-updated');
  expect(write(secret, 'ben', 'Hi').outcome).toBe('drafted');
  const { drafts } = await ada.next('ai-drafts');
  expect(drafts).toMatchObject([{ target: { kind: 'dm', userId: ben.id }, body: 'Hi' }]);
  ben.send('set-ai-allow-all', { on: true });
  await ben.settle();
  ada.send('ai-draft-send', { draftId: drafts[0].id });
  expect(await ada.next('ai-draft-result')).toMatchObject({ outcome: 'sent' });
  expect((await ada.next('ai-drafts')).drafts).toEqual([]);
  ada.send('ai-token-revoke', { tokenId: token.id });
  await ada.next('ai-token-list');
  expect(write(secret, 'ben', 'Hi').outcome).toBe('refused');
});

test('a token sees and does only what its owner has switched on', async () => {
  const { ada, ben, token, secret } = await withToken();
  const act = (deed: string) => actAsAi(secret, deed, practice.server.hub);
  expect(['friends', 'presence', 'busy'].map(act)).toEqual([undefined, undefined, undefined]);
  ada.send('ai-token-update', { tokenId: token.id, caps: AI_CAP_ALL, recipients: null, places: [], seq: 1 });
  await ada.next('ai-token-updated');
  expect([act('friends')?.length, act('presence')]).toEqual([
    practice.world.accounts.get(ada.id)!.friends.size,
    [],
  ]);
  expect(act('busy')).toEqual([]);
  expect(await ada.next('ai-status')).toMatchObject({ presence: 'busy', tokenName: 'Helper' });
  expect(await ben.next('presence', (f) => f.userId === ada.id && f.status === 'busy')).toBeTruthy();
});
