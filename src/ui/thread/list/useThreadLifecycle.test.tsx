import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import type { ConversationHistory } from '../conversation';
import { sampleConversation } from '../doubles/sampleThread';
import { useThreadLifecycle } from './useThreadLifecycle';

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Notes what the history is asked, and answers when the test says so. */
async function open(start: Partial<ConversationHistory> = {}) {
  const asked: string[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void asked.push([name, ...args].join(' '));
  const conversation = sampleConversation({
    history: {
      isLoaded: false,
      setActive: note('active'),
      request: note('history'),
      markRead: note('read'),
      sendRead: note('sendRead'),
      ...start,
    },
  });
  const hook = await renderHook(() => useThreadLifecycle(conversation));
  return { hook, take: () => asked.splice(0), set: conversation.set };
}

const messagesAt = (...times: number[]) =>
  times.map((ts) => ({ id: `${ts}`, ts, fromUserId: 'ann', body: 'hi' }));

test('history is asked for twice, then given up; an answer still counts, and a retry waits anew', async () => {
  const { hook, take, set } = await open();
  const after = async (ms: number) => {
    await hook.act(() => vi.advanceTimersByTime(ms));
    return [hook.result.current.load, take().filter((call) => call === 'history').length];
  };
  expect(await after(4999)).toEqual(['loading', 1]);
  expect(await after(1)).toEqual(['loading', 1]);
  expect(await after(5000)).toEqual(['failed', 0]);
  await hook.act(() => hook.result.current.retry());
  expect(hook.result.current.load).toBe('loading');
  expect(await after(10_000)).toEqual(['failed', 1]);
  await hook.act(() => set({ history: { isLoaded: true } }));
  expect(hook.result.current.load).toBe('ready');
});

test('a conversation counts as read when it is opened, and again when it is left', async () => {
  const { hook, take } = await open();
  expect(take()).toEqual(['active true', 'history', 'read']);
  await hook.unmount();
  expect(take()).toEqual(['active false', 'read']);
});

test('a landing target takes the place of the newest page only where the server can jump', async () => {
  const able = await open({ landOnId: 'm1', jumpTo: () => {} });
  expect(able.take()).toEqual(['active true', 'read']);
  const unable = await open({ landOnId: 'm1' });
  expect(unable.take()).toContain('history');
});

test('messages count as read while the app is in front, and on its return', async () => {
  const { hook, take, set } = await open({ messages: messagesAt(5) });
  expect(take()).toContain('sendRead 5');
  const turn = (state: DocumentVisibilityState) =>
    hook.act(() => {
      vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state);
      document.dispatchEvent(new Event('visibilitychange'));
    });
  await turn('hidden');
  await hook.act(() => set({ history: { messages: messagesAt(5, 7) } }));
  expect(take()).toEqual([]);
  await turn('visible');
  expect(take()).toEqual(['sendRead 7']);
});
