import { Activity, memo } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { render, renderHook } from 'vitest-browser-react';
import { useDirectClock } from './useDirectClock';
import { useIsForeground } from './useIsForeground';
import { useMidnightRefresh } from './useMidnightRefresh';
import { useMinute } from './useMinute';
import { useWaitingForConnection } from './useWaitingForConnection';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const fakeTime = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });

function turn(state: DocumentVisibilityState) {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state);
  document.dispatchEvent(new Event('visibilitychange'));
}

test('a lost connection is told after five seconds in the foreground', async () => {
  fakeTime();
  const hook = await renderHook((connected?: boolean) => useWaitingForConnection(connected ?? false));
  const after = async (ms: number) => {
    await hook.act(() => vi.advanceTimersByTime(ms));
    return hook.result.current;
  };
  expect([await after(4999), await after(1)]).toEqual([false, true]);
  await hook.act(() => turn('hidden'));
  expect([hook.result.current, await after(9000)]).toEqual([false, false]);
  await hook.act(() => turn('visible'));
  expect([hook.result.current, await after(5000)]).toEqual([false, true]);
  await hook.rerender(true);
  expect(hook.result.current).toBe(false);
});

test('a new day shows at midnight, and at once after sleeping through it', async () => {
  fakeTime();
  const midnight = (day: number) => new Date(2026, 2, day).getTime();
  vi.setSystemTime(midnight(2) - 60_000);
  const hook = await renderHook(() => useMidnightRefresh());
  expect(hook.result.current).toBe(midnight(1));
  await hook.act(() => vi.advanceTimersByTime(61_000));
  expect(hook.result.current).toBe(midnight(2));
  vi.setSystemTime(midnight(5) + 1);
  await hook.act(() => turn('visible'));
  expect(hook.result.current).toBe(midnight(5));
});

const Clock = memo(({ drawing }: { readonly drawing: number }) =>
  [drawing, useMidnightRefresh(), useMinute(), useIsForeground()].join(),
);

test('a screen that was hidden beneath another one shows the current time when it returns', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  const evening = new Date(2026, 2, 2, 23, 0).getTime();
  vi.setSystemTime(evening);
  const page = (drawing: number, mode: 'visible' | 'hidden') => (
    <Activity mode={mode}>
      <Clock drawing={drawing} />
    </Activity>
  );
  const screen = await render(page(1, 'visible'));
  await screen.rerender(page(2, 'visible'));
  await screen.rerender(page(2, 'hidden'));
  const morning = evening + 8 * 3_600_000;
  vi.setSystemTime(morning);
  turn('hidden');
  await screen.rerender(page(2, 'visible'));
  expect(screen.container.textContent).toBe([2, new Date(2026, 2, 3).getTime(), morning, false].join());
});

test('a countdown is read each second until its end', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  const start = Date.now();
  const hook = await renderHook(() => useDirectClock(start + 2500));
  const after = async (ms: number) => {
    await hook.act(() => vi.advanceTimersByTime(ms));
    return hook.result.current - start;
  };
  expect([await after(1999), await after(1), await after(1000), await after(9000)]).toEqual([
    1000, 2000, 3000, 3000,
  ]);
  expect(vi.getTimerCount()).toBe(0);
});
