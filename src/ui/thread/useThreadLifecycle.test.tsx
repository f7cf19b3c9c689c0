import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { type ThreadLifecycleOps, useThreadLifecycle } from './useThreadLifecycle';

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A synchroniser that notes what it is asked, and answers when the test says so. */
function conversations(extra: Partial<ThreadLifecycleOps> = {}) {
  const asked: string[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void asked.push([name, ...args].join(' '));
  const ops: ThreadLifecycleOps = {
    messagesById: new Map(),
    hasMoreById: new Map(),
    setActive: note('active'),
    requestHistory: note('history'),
    loadOlder: note('older'),
    markRead: note('read'),
    sendRead: note('sendRead'),
    send: note('send'),
    sendTyping: note('typing'),
    ...extra,
  };
  const take = () => asked.splice(0);
  return { ops, take };
}

const withMessages = (ops: ThreadLifecycleOps, id: string, ...times: number[]): ThreadLifecycleOps => ({
  ...ops,
  messagesById: new Map([[id, times.map((ts) => ({ id: `${ts}`, ts, fromUserId: 'ann', body: 'hi' }))]]),
});

const open = (id: string, ops: ThreadLifecycleOps) =>
  renderHook((props?: { id: string; ops: ThreadLifecycleOps }) => useThreadLifecycle(props!.id, props!.ops), {
    initialProps: { id, ops },
  });

test('history is asked for twice, then given up; an answer still counts, and a retry waits anew', async () => {
  const { ops, take } = conversations();
  const hook = await open('ann', ops);
  const after = async (ms: number) => {
    await hook.act(() => vi.advanceTimersByTime(ms));
    return [hook.result.current.load, take().filter((call) => call === 'history ann').length];
  };
  expect(await after(4999)).toEqual(['loading', 1]);
  expect(await after(1)).toEqual(['loading', 1]);
  expect(await after(5000)).toEqual(['failed', 0]);
  await hook.act(() => hook.result.current.onRetry?.());
  expect(hook.result.current.load).toBe('loading');
  expect(await after(10_000)).toEqual(['failed', 1]);
  await hook.rerender({ id: 'ann', ops: withMessages(ops, 'ann') });
  expect(hook.result.current.load).toBe('ready');
});

test('a switch closes the old conversation as read before it opens the new one', async () => {
  const { ops, take } = conversations();
  const hook = await open('ann', ops);
  expect(take()).toEqual(['active ann', 'history ann', 'read ann']);
  await hook.rerender({ id: 'bob', ops });
  expect(take()).toEqual(['active ', 'read ann', 'active bob', 'history bob', 'read bob']);
  hook.result.current.onSend('hello');
  expect(take()).toEqual(['send bob hello']);
});

test('a landing target takes the place of the newest page only where the server can jump', async () => {
  const landOnById = new Map([['ann', 'm1']]);
  const able = conversations({ landOnById, jumpTo: () => {} });
  expect((await open('ann', able.ops)).result.current.landOnId).toBe('m1');
  expect(able.take()).toEqual(['active ann', 'read ann']);
  const unable = conversations({ landOnById });
  expect((await open('ann', unable.ops)).result.current.onJumpTo).toBeUndefined();
  expect(unable.take()).toContain('history ann');
});

test('messages count as read while the app is in front, and on its return', async () => {
  const { ops, take } = conversations();
  const hook = await open('ann', withMessages(ops, 'ann', 5));
  expect(take()).toContain('sendRead ann 5');
  const turn = (state: DocumentVisibilityState) =>
    hook.act(() => {
      vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state);
      document.dispatchEvent(new Event('visibilitychange'));
    });
  await turn('hidden');
  await hook.rerender({ id: 'ann', ops: withMessages(ops, 'ann', 5, 7) });
  expect(take()).toEqual([]);
  await turn('visible');
  expect(take()).toEqual(['sendRead ann 7']);
});
