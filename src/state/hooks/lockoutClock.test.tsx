import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { LOCKOUT_TICK_MS, useLockoutClock } from './lockoutClock';

beforeEach(() => {
  vi.useFakeTimers({ now: 0, toFake: ['Date', 'setInterval', 'clearInterval'] });
});
afterEach(() => vi.useRealTimers());

test('counts by the minute, and calls each minute once the lockout is over', async () => {
  const onExpire = vi.fn();
  const { result, rerender, act } = await renderHook(
    (lockedUntil?: number) => useLockoutClock(lockedUntil, onExpire),
    { initialProps: 90_000 },
  );
  const tick = () => act(() => void vi.advanceTimersByTime(LOCKOUT_TICK_MS));
  await tick();
  expect([result.current, onExpire.mock.calls.length]).toEqual([60_000, 0]);
  await tick();
  await tick();
  expect([result.current, onExpire.mock.calls.length]).toEqual([180_000, 2]);
  await rerender(undefined);
  expect(vi.getTimerCount()).toBe(0);
});
