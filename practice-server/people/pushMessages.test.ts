import { afterEach, beforeEach, expect, test } from 'vitest';
import { openSealed } from '../../src/account/sealed';
import { calls } from '../chats/calls';
import { type Practice, post, startPractice } from '../practiceDevice';
import { pushMessagesIn } from './pushMessages';

const key = Buffer.alloc(32, 7);

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(() => practice.end());

/** Signs in a phone that can be reached by push messages. */
async function phone(name: string, token: string) {
  const device = await practice.join(name);
  device.send('push-register', { token, platform: 'android', notifKey: key.toString('base64') });
  await device.settle();
  return device;
}

/** Closes the app, and waits until the server knows. */
async function close(device: Awaited<ReturnType<typeof phone>>) {
  const { clients } = practice.server.hub;
  const left = clients.size - 1;
  device.close();
  await expect.poll(() => clients.size).toBe(left);
}

/** All push messages since the last call, with their notifications decrypted. */
const sent = () =>
  pushMessagesIn(practice.world)
    .splice(0)
    .map(({ token, data: { n, ...data } }): Record<string, unknown> => {
      const plain = n && openSealed(key, Buffer.from(n, 'base64'));
      return { token, ...data, ...(plain && { news: JSON.parse(new TextDecoder().decode(plain)) }) };
    });

test('push messages reach the phones on which the app is closed or hidden, and no message a person who is busy', async () => {
  const [closed, hidden] = [await phone('ben', 'closed'), await phone('ben', 'hidden')];
  const inUse = await phone('ben', 'in use');
  await practice.join('ben');
  const ada = await practice.join('ada');
  await close(closed);
  hidden.send('set-presence', { status: 'background' });
  await hidden.settle();
  const write = async (body: string) => {
    ada.send('dm-send', { toUserId: hidden.id, body, clientNonce: body });
    return (await ada.next('dm')).message.ts;
  };
  const upToTs = await write('Lunch?');
  const news = { v: 1, c: `dm:${ada.id}`, t: 'Ada', b: 'Lunch?' };
  expect(sent()).toEqual(['closed', 'hidden'].map((token) => ({ token, t: 'msg', news })));
  inUse.send('dm-read', { withUserId: ada.id, upToTs });
  await inUse.settle();
  expect(sent()).toMatchObject([{ t: 'msg-clear', news: { c: `dm:${ada.id}` } }, { token: 'hidden' }]);

  inUse.send('set-presence', { status: 'busy' });
  await inUse.settle();
  await write('Hello?');
  expect(sent()).toEqual([]);
  inUse.send('set-presence', { status: 'online' });
  await inUse.settle();
  for (let i = 0; i < 60; i++) await write(`${i}`);
  expect(sent()).toHaveLength(100);
});

test('a closed phone rings, and can decline once without being signed in', async () => {
  const [ben, ada] = [await phone('ben', 'closed'), await practice.join('ada')];
  await close(ben);
  ada.send('call-invite', { toUserId: ben.id, roomId: 'room', kind: 'voice' });
  await ada.next('call-invite-reach', ({ reach }) => reach === 'push');
  const [ring] = sent();
  expect(ring).toEqual({ token: 'closed', t: 'call', c: expect.any(String), d: expect.any(String) });
  // Her app is in the call, or the server would soon take her for gone.
  ada.send('dm-call-join', { withUserId: ben.id, roomId: 'room' });
  await ada.settle();
  /** What is sent at a time when the call would ring on. */
  const sentAfter = (seconds: number) => {
    practice.pass(seconds * 1000);
    const now = practice.world.now();
    calls.tick?.(practice.server.hub, now, now);
    return sent();
  };
  expect([sentAfter(3), sentAfter(2), sentAfter(56)]).toEqual([[], [ring], []]);
  expect(await post(practice.server, '/call/decline', { nonce: 'another' })).toMatchObject({ status: 404 });
  const decline = () => post(practice.server, '/call/decline', { nonce: ring?.d });
  expect(await decline()).toMatchObject({ status: 200 });
  expect(await ada.next('call-declined')).toMatchObject({ roomId: 'room' });
  expect(sent()).toEqual([{ token: 'closed', t: 'dismiss', c: ring?.c }]);
  expect(await decline()).toMatchObject({ status: 404 });
  expect(sentAfter(5)).toEqual([]);
});
