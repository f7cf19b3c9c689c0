import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { seededDice } from '../doubles/dice';
import { createFakeNotifications, type FakeNotifications } from '../doubles/notifications';
import { receivePushMessages } from '../serviceWorker/workerScope';
import { notifications, RINGING } from './notifications';
import { ringer } from './ringer.worker';

let system: FakeNotifications;
beforeEach(() => {
  vi.useFakeTimers();
  system = createFakeNotifications();
  Object.assign(notifications, system);
});
afterEach(async () => {
  ringer.cancel(null);
  await vi.runAllTimersAsync();
  vi.useRealTimers();
});

const call = (tag: string) =>
  ringer.showIncomingCall(null, tag, 'once', 'https://chat.example.org/call/decline', '');
const afterSeconds = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

test('a call rings again and again for a minute, and leaves nothing', async () => {
  call('a');
  await afterSeconds(59);
  expect(system.told.length).toBeGreaterThan(10);
  expect(system.shown.get(RINGING)?.decline?.body).toEqual({ nonce: 'once', token: '' });
  await afterSeconds(10);
  expect(system.shown.size).toBe(0);
});

test.each([
  ['the person swipes it away', () => void system.shown.delete(RINGING)],
  ['the call ends', () => ringer.cancel('a')],
])('a ring is over when %s', async (_, end) => {
  call('a');
  await afterSeconds(5);
  await end();
  const count = system.told.length;
  await afterSeconds(20);
  expect(system.told).toHaveLength(count);
});

test('once the newer of two calls is over, the older one rings on with its next push message', async () => {
  for (const tag of ['older', 'newer', 'older']) {
    call(tag);
    await afterSeconds(2);
  }
  expect(system.shown.get(RINGING)?.callTag).toBe('newer');
  ringer.cancel('newer');
  await afterSeconds(1);
  call('older');
  await afterSeconds(1);
  expect(system.shown.get(RINGING)?.callTag).toBe('older');
});

test('a call that is over as soon as the phone hears of it leaves nothing', async () => {
  call('a');
  ringer.cancel('a');
  await afterSeconds(10);
  expect(system.shown.size).toBe(0);
});

test('a call whose end came before it doesn’t ring, the next one does', async () => {
  ringer.cancel('a');
  call('a');
  await afterSeconds(10);
  expect(system.told).toEqual([]);
  call('next');
  await afterSeconds(1);
  expect(system.shown.get(RINGING)?.callTag).toBe('next');
});

test('a push message that the server repeats rings no call that was swiped away or is over', async () => {
  call('repeated');
  await afterSeconds(5);
  call('repeated');
  expect(system.told).toHaveLength(2);
  system.shown.delete(RINGING);
  await afterSeconds(5);
  call('repeated');
  await afterSeconds(5);
  ringer.cancel('repeated');
  call('repeated');
  await afterSeconds(5);
  expect(system.told).toHaveLength(2);
  // The caller rings once more.
  call('repeated');
  await afterSeconds(1);
  expect(system.told).toHaveLength(3);
});

test('a repeated push message is over while the call’s notification stands there', async () => {
  receivePushMessages(async () => call('long'));
  const { takePushMessage } = globalThis as unknown as { takePushMessage(): Promise<void> };
  const over: string[] = [];
  for (const which of ['first', 'repeated']) {
    void takePushMessage().then(() => over.push(which));
    await afterSeconds(5);
  }
  expect([over, system.shown.size]).toEqual([['repeated'], 1]);
});

test('the first of two calls doesn’t come back with its next push message', async () => {
  for (const tag of ['first', 'second', 'first']) {
    call(tag);
    await afterSeconds(1);
  }
  expect(system.shown.get(RINGING)?.callTag).toBe('second');
});

test('a phone rings exactly as long as the call does, in whatever order its push messages come', async () => {
  for (let seed = 1; seed <= 100; seed++) {
    const roll = seededDice(seed);
    const tag = `${seed}`;
    const seconds = 1 + roll(50);
    // Each is up to four seconds late.
    const receive = (sentAt: number, take: () => void) => setTimeout(take, sentAt * 1000 + roll(4000));
    for (let sentAt = 0; sentAt < seconds; sentAt += 5) receive(sentAt, () => call(tag));
    receive(seconds, () => ringer.cancel(tag));
    for (let passed = 4; passed < seconds; passed += 4) {
      const count = system.told.length;
      await afterSeconds(4);
      if (passed > 4)
        expect(system.told.length, `call ${seed} after ${passed} seconds`).toBeGreaterThan(count);
    }
    await afterSeconds(12);
    const count = system.told.length;
    await afterSeconds(12);
    expect([system.shown.size, system.told.length], `call ${seed} after its end`).toEqual([0, count]);
  }
});

test('what another call has left behind keeps no call from ringing, and the end of that call doesn’t end it', async () => {
  await notifications.display({
    id: RINGING,
    channelId: 'calls-v1',
    title: 'Incoming call',
    body: '',
    callTag: 'a',
  });
  call('b');
  await afterSeconds(1);
  ringer.cancel('a');
  await afterSeconds(1);
  expect(system.shown.get(RINGING)?.callTag).toBe('b');
});

test('a hidden page adds who is calling, and the ring goes on with that', async () => {
  call('c');
  await notifications.display({
    id: RINGING,
    channelId: 'calls-v1',
    title: 'Ben',
    body: 'is calling…',
    callTag: 'c',
  });
  await afterSeconds(30);
  expect(system.told.at(-1)).toMatchObject({ title: 'Ben', body: 'is calling…', decline: expect.anything() });
  expect(system.told.length).toBeGreaterThan(5);
});

test('a call of which a hidden page has just told rings on four seconds later, without a second sound before', async () => {
  const told = { id: RINGING, channelId: 'calls-v1', title: 'Ben', body: 'is calling…', callTag: 'd' };
  await notifications.display({ ...told, at: Date.now() });
  await afterSeconds(1);
  call('d');
  await afterSeconds(5);
  expect(system.told.map(({ silent = false }) => silent)).toEqual([false, true, false]);
});
