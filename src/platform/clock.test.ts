import { afterEach, expect, test, vi } from 'vitest';
import { systemClock } from './clock';
import { createFakeClock } from './doubles/clock';

afterEach(() => void vi.useRealTimers());

test('a delay too long for the engine waits, and one that is no number never comes', () => {
  vi.useFakeTimers();
  const fired: string[] = [];
  systemClock.setTimer(2 ** 40, () => fired.push('far'));
  systemClock.setTimer(Number.NaN, () => fired.push('NaN'));
  systemClock.setTimer(Number.POSITIVE_INFINITY, () => fired.push('infinite'));
  systemClock.setTimer(-5, () => fired.push('past'));
  vi.advanceTimersByTime(86_400_000);
  expect(fired).toEqual(['past']);
});

test('the fake clock runs timers in order, lets promises settle between them and knows cancelled ones', async () => {
  const clock = createFakeClock(1000);
  const seen: string[] = [];
  const note = (what: string) => seen.push(`${what} ${clock.now()}`);
  const stop = clock.setTicker(100, () => note('tick'));
  clock.setTimer(150, async () => {
    for (let turn = 0; turn < 20; turn++) await null;
    clock.setTimer(10, () => note('chained'));
  });
  const cancel = clock.setTimer(120, () => note('cancelled'));
  clock.setTimer(110, cancel);
  await clock.advance(200);
  stop();
  await clock.advance(500);
  expect(seen).toEqual(['tick 1100', 'chained 1160', 'tick 1200']);
  expect([clock.now(), clock.pending]).toEqual([1700, 0]);
});
