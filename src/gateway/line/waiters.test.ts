import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import type { Frame } from '../contracts';
import { KeyedTimers } from './keyedTimers';
import { Waiters } from './waiters';

function setUp() {
  const clock = createFakeClock();
  let live = (_: boolean) => {};
  const awaitLive = () => new Promise<boolean>((resolve) => (live = resolve));
  const send = vi.fn(() => true);
  const ended: string[] = [];
  const waiters = new Waiters<string, Frame>({ send, awaitLive, clock, onEnd: (key) => ended.push(key) });
  const ask = (key: string) =>
    waiters.ask(key, {
      frame: { type: 'join', key },
      liveMs: 10,
      offline: 'offline',
      replyMs: 20,
      noReply: 'silent',
    });
  return { clock, send, ended, waiters, ask, live: (value: boolean) => live(value) };
}

test('askers of one key share one frame and one answer', async () => {
  const { clock, send, ended, waiters, ask, live } = setUp();
  const both = [ask('a'), ask('a')];
  live(true);
  await clock.advance(0);
  expect(send).toHaveBeenCalledExactlyOnceWith({ type: 'join', key: 'a' });
  waiters.end('a', 'ok');
  waiters.end('a', 'late');
  expect(await Promise.all(both)).toEqual(['ok', 'ok']);
  expect([ended, clock.pending]).toEqual([['a'], 0]);
});

test('a silent server and a missing connection each give their own answer', async () => {
  const { clock, send, ask, live } = setUp();
  const silent = ask('a');
  live(true);
  await clock.advance(20);
  expect(await silent).toBe('silent');
  const offline = ask('b');
  live(false);
  expect(await offline).toBe('offline');
  expect(send).toHaveBeenCalledTimes(1);
});

test('a question ended while it waits for the connection is never sent', async () => {
  const { clock, send, waiters, ask, live } = setUp();
  const first = ask('a');
  waiters.endSent('refused');
  waiters.endAll('reset');
  expect(await first).toBe('reset');
  live(true);
  await clock.advance(0);
  expect(send).not.toHaveBeenCalled();
});

test('starting a key again replaces its timer', async () => {
  const clock = createFakeClock();
  const timers = new KeyedTimers(clock);
  const fired: string[] = [];
  timers.start('a', 10, () => fired.push('old'));
  timers.start('a', 20, () => fired.push('new'));
  timers.start('b', 20, () => fired.push('b'));
  timers.stop('b');
  await clock.advance(30);
  expect(fired).toEqual(['new']);
});

test('each timer ends in its time, whatever becomes of the others', async () => {
  const clock = createFakeClock();
  const timers = new KeyedTimers(clock);
  const fired: string[] = [];
  const note = (key: string) => () => fired.push(`${key} at ${clock.monotonic() - begun}`);
  const begun = clock.monotonic();
  timers.start('late', 30, note('late'));
  timers.start('never', Number.POSITIVE_INFINITY, note('never'));
  timers.start('early', 10, () => {
    timers.stop('also early');
    timers.start('again', 5, note('again'));
    note('early')();
  });
  timers.start('also early', 10, note('also early'));
  await clock.advance(100);
  expect(fired).toEqual(['early at 10', 'again at 15', 'late at 30']);
  timers.stop('never');
  expect(clock.pending).toBe(0);
});
