import { afterEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { Frame } from '../src/vocabulary/outbox';
import { PRACTICE_PASSWORD, seed } from './seed';
import { type PracticeServer, startPracticeServer } from './server';

const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end();
});

async function start(): Promise<PracticeServer> {
  const server = await startPracticeServer();
  seed(server.world);
  ends.push(() => server.close());
  return server;
}

const post = async (server: PracticeServer, path: string, body: object) => {
  const answer = await fetch(`http://127.0.0.1:${server.port}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });
  return {
    status: answer.status,
    ...((await answer.json()) as { token: string; self: { id: string }; error?: string }),
  };
};

async function join(server: PracticeServer, name: string) {
  const { token, self } = await post(server, '/auth/login', {
    email: `${name}@example.org`,
    password: PRACTICE_PASSWORD,
  });
  const socket = new WebSocket(server.url);
  ends.push(() => socket.close());
  const frames: Frame[] = [];
  socket.on('message', (data) => frames.push(JSON.parse(String(data))));
  await new Promise((open) => socket.once('open', open));
  const send = (frame: Frame) => socket.send(JSON.stringify(frame));
  const next = (type: string) =>
    vi.waitFor(() => {
      const at = frames.findIndex((f) => f.type === type);
      if (at < 0) throw new Error(`no ${type} yet`);
      return frames.splice(0, at + 1).at(-1) as Frame & { readonly messages?: Frame[] };
    });
  send({ type: 'hello', sessionToken: token, platform: 'android' });
  await next('auth-ok');
  return { id: self.id, send, next, frames };
}

test('a message reaches both people, and its nonce only the sender', async () => {
  const server = await start();
  const [ada, ben] = [await join(server, 'ada'), await join(server, 'ben')];
  ada.send({ type: 'dm-send', toUserId: ben.id, body: 'Hello', clientNonce: 'n1' });
  expect((await ada.next('dm')).message).toMatchObject({ body: 'Hello', clientNonce: 'n1' });
  expect((await ben.next('dm')).message).not.toHaveProperty('clientNonce');
  expect(await ada.next('dm-receipt')).toMatchObject({ byUserId: ben.id, state: 'delivered' });
  // The same send again, as after a lost echo, stores nothing new.
  ada.send({ type: 'dm-send', toUserId: ben.id, body: 'Hello', clientNonce: 'n1' });
  await ada.next('dm');
  ben.send({ type: 'dm-history-req', withUserId: ada.id });
  const page = await ben.next('dm-history');
  expect(page.messages?.map((m) => m.body)).toEqual(['Morning! Are we still on for lunch?', 'Hello']);
});

test('strangers can neither write to one another nor read a foreign group', async () => {
  const server = await start();
  const [ben, cleo] = [await join(server, 'ben'), await join(server, 'cleo')];
  ben.send({ type: 'dm-send', toUserId: cleo.id, body: 'Hi', clientNonce: 'x' });
  expect(await ben.next('dm-rejected')).toMatchObject({ clientNonce: 'x', reason: 'not-friends' });
  const [group] = [...server.world.groups.values()];
  cleo.send({ type: 'group-leave', groupId: group!.id });
  await cleo.next('group-removed');
  cleo.send({ type: 'group-history-req', groupId: group!.id });
  cleo.send({ type: 'sessions-req' });
  await cleo.next('sessions');
  expect(cleo.frames.some((f) => f.type === 'group-history')).toBe(false);
});

test('an account opens only after its mail was answered, and a revoked session closes', async () => {
  const server = await start();
  const fields = { displayName: 'Dora', email: 'dora@example.org', password: PRACTICE_PASSWORD };
  expect(await post(server, '/auth/signup', fields)).toMatchObject({ status: 400, error: 'invite-required' });
  expect((await post(server, '/auth/signup', { ...fields, inviteCode: 'WELCOME' })).status).toBe(200);
  expect((await post(server, '/auth/login', fields)).error).toBe('email-unverified');
  await fetch(`http://127.0.0.1:${server.port}${server.mailbox.mails[0]?.path}`);
  const [phone, tablet] = [await join(server, 'dora'), await join(server, 'dora')];
  tablet.send({ type: 'session-revoke-others' });
  expect(await phone.next('rejected')).toMatchObject({ reason: 'session-revoked' });
});
