import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { parseLinkQrPayload } from '../src/e2e/devices/linkQr';
import { groupsIn } from './chats/chatRecords';
import { rotateToken } from './people/sessions';
import { type Practice, post, startPractice } from './practiceDevice';
import { PRACTICE_PASSWORD } from './seed';

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(() => practice.end());

test('a message reaches both people, and its nonce only the sender', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  const hello = { toUserId: ben.id, body: 'Hello', clientNonce: 'n1' };
  ada.send('dm-send', hello);
  expect((await ada.next('dm')).message).toMatchObject({ body: 'Hello', clientNonce: 'n1' });
  expect((await ben.next('dm')).message).not.toHaveProperty('clientNonce');
  expect(await ada.next('dm-receipt')).toMatchObject({ byUserId: ben.id, state: 'delivered' });
  ada.send('dm-history-req', { withUserId: ben.id });
  const { messages } = await ada.next('dm-history');
  expect(messages.at(-1)).toMatchObject({ body: 'Hello' });
  expect(messages.at(-1)).not.toHaveProperty('clientNonce');
});

test('strangers can neither write to one another nor read a foreign group', async () => {
  const [ben, cleo] = [await practice.join('ben'), await practice.join('cleo')];
  ben.send('dm-send', { toUserId: cleo.id, body: 'Hi', clientNonce: 'x' });
  expect(await ben.next('dm-rejected')).toMatchObject({ clientNonce: 'x', reason: 'not-friends' });
  const groupId = [...groupsIn(practice.world).keys()][0];
  cleo.send('group-leave', { groupId });
  await cleo.next('group-removed');
  cleo.send('group-history-req', { groupId });
  cleo.send('group-send', { groupId, body: 'Still here?', clientNonce: 'y' });
  const heard = await cleo.settle();
  expect(heard).toContainEqual({ type: 'group-rejected', clientNonce: 'y', reason: 'not-member' });
  expect(heard.some((f) => f.type === 'group-history')).toBe(false);
});

test("friends and the person's own devices are told when busy begins and when it ends by itself", async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  ada.send('set-presence', { status: 'busy', busyUntil: practice.world.now() + 60_000 });
  expect((await ada.next('self-updated')).self).toMatchObject({ notificationsPaused: true });
  await ben.next('presence', (f) => f.userId === ada.id && f.status === 'busy');
  practice.pass(60_001);
  expect((await ada.next('self-updated')).self).not.toHaveProperty('busyUntil');
  await ben.next('presence', (f) => f.userId === ada.id && f.status === 'online');
});

test('a test can make the server refuse, once', async () => {
  const ada = await practice.join('ada');
  practice.server.mischief.answer('dm-send', ({ clientNonce }) => ({
    type: 'dm-rejected',
    clientNonce,
    reason: 'throttled',
  }));
  const hello = { toUserId: practice.userId('ben'), body: 'Hello', clientNonce: 'n' };
  ada.send('dm-send', hello);
  expect(await ada.next('dm-rejected')).toMatchObject({ clientNonce: 'n', reason: 'throttled' });
  ada.send('dm-send', hello);
  await ada.next('dm');
});

test('an account opens only after its mail was answered, and a revoked session closes', async () => {
  const { server } = practice;
  const fields = { displayName: 'Dora', email: 'dora@example.org', password: PRACTICE_PASSWORD };
  expect(await post(server, '/auth/signup', fields)).toMatchObject({ status: 400, error: 'invite-required' });
  expect((await post(server, '/auth/signup', { ...fields, inviteCode: 'WELCOME' })).status).toBe(200);
  expect((await post(server, '/auth/login', fields)).error).toBe('email-unverified');
  await fetch(`http://127.0.0.1:${server.port}${server.mailbox.mails[0]?.path}`);
  const [phone, tablet] = [await practice.join('dora'), await practice.join('dora')];
  const devices = (count: number) => tablet.next('sessions', (f) => f.sessions.length === count);
  await devices(2);
  tablet.send('ai-token-create', { name: 'Helper' });
  await tablet.next('ai-token-list', (f) => f.tokens.length === 1);
  tablet.send('session-revoke-others');
  expect(await phone.next('rejected')).toMatchObject({ reason: 'session-revoked' });
  expect((await tablet.next('ai-token-list')).tokens).toEqual([]);
  await devices(1);
});

test('a sign-in whose device is gone before the answer leaves no session behind', async () => {
  const { server, world } = practice;
  const before = world.sessions.size;
  server.mischief.delay('POST /auth/login', 500);
  const leaving = new AbortController();
  const body = JSON.stringify({ email: 'ben@example.org', password: PRACTICE_PASSWORD });
  const asked = fetch(`http://127.0.0.1:${server.port}/auth/login`, {
    method: 'POST',
    body,
    signal: leaving.signal,
  });
  await vi.waitUntil(() => world.sessions.size > before);
  leaving.abort();
  await expect(asked).rejects.toThrow();
  await vi.waitUntil(() => world.sessions.size === before);
});

test('a new token opens the session at once, and the old one until the device has confirmed', async () => {
  const ada = await practice.join('ada');
  const [client] = practice.server.hub.clients;
  const old = client!.session.token;
  const signIn = async (sessionToken: string) => {
    const device = await practice.connect();
    device.send('hello', { sessionToken });
    const [answer] = await device.settle();
    return { ...device, isIn: answer?.type === 'auth-ok' };
  };
  rotateToken(client!);
  const { token } = await ada.next('session-token');
  expect((await signIn(token)).isIn).toBe(true);
  const last = await signIn(old);
  expect(last.isIn).toBe(true);
  last.send('session-token-ack');
  await last.settle();
  expect([(await signIn(token)).isIn, (await signIn(old)).isIn]).toEqual([true, false]);
});

test('a broken or hostile frame harms neither the server nor the connection', async () => {
  const ada = await practice.join('ada');
  ada.send('toString');
  ada.send('dm-send', { toUserId: { a: 1 }, body: 5 });
  ada.send('ai-token-update', { tokenId: null, places: [null] });
  ada.send('community-event-create', { repeat: 7 });
  expect((await ada.settle()).at(-1)).toEqual({ type: 'pong' });
  const socket = new WebSocket(practice.server.url);
  await new Promise((open) => socket.once('open', open));
  socket.send('x'.repeat(2 << 20));
  await new Promise((closed) => socket.once('close', closed));
  expect((await ada.settle()).at(-1)).toEqual({ type: 'pong' });
});

test('the practice page signs a second device in, once', async () => {
  const { server, userId } = practice;
  const linkFor = async () => {
    const answer = await fetch(`http://127.0.0.1:${server.port}/practice/link`, {
      method: 'POST',
      body: new URLSearchParams({ account: userId('ben') }),
    });
    const shown = /<code>(.*)<\/code>/.exec(await answer.text())?.[1]?.replaceAll('&#34;', '"') ?? '';
    return parseLinkQrPayload(shown)!;
  };
  const { url, code } = await linkFor();
  expect(url).toBe(server.url);
  expect(await post(server, '/auth/link/redeem', { code })).toMatchObject({ self: { id: userId('ben') } });
  expect((await post(server, '/auth/link/redeem', { code })).error).toBe('invalid-code');
});
