import { createRef } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import type { ConversationHistory } from '../conversation';
import { sampleConversation } from '../doubles/sampleThread';
import type { BottomListHandle } from './BottomList';
import { useThreadLifecycle } from './useThreadLifecycle';

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Records what is requested of the history. The test decides on the response. */
async function open(start: Partial<ConversationHistory> = {}) {
  const asked: string[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void asked.push([name, ...args].join(' '));
  const conversation = sampleConversation({
    history: {
      isLoaded: false,
      setActive: (isActive) => note('active')(isActive),
      request: note('history'),
      ...start,
    },
  });
  const list = createRef<BottomListHandle>();
  const hook = await renderHook(() => useThreadLifecycle(conversation, list));
  return { hook, take: () => asked.splice(0), set: conversation.set };
}

test('the history is requested twice, then given up; a late response still counts, and a retry starts anew', async () => {
  const { hook, take, set } = await open();
  const after = async (ms: number) => {
    await hook.act(() => vi.advanceTimersByTime(ms));
    return [hook.result.current.load, take().filter((call) => call === 'history').length];
  };
  expect(await after(4999)).toEqual(['loading', 1]);
  expect(await after(1)).toEqual(['loading', 1]);
  expect(await after(5000)).toEqual(['failed', 0]);
  await hook.act(() => hook.result.current.retry());
  expect(await after(0)).toEqual(['loading', 1]);
  expect(await after(10_000)).toEqual(['failed', 1]);
  await hook.act(() => set({ history: { isLoaded: true } }));
  expect(hook.result.current.load).toBe('ready');
});

test('a message to land on is loaded in place of the newest page, but only if the server can jump', async () => {
  const able = await open({ landOnId: 'm1', jumpTo: () => {} });
  expect(able.take()).toEqual(['active true']);
  const unable = await open({ landOnId: 'm1' });
  expect(unable.take()).toContain('history');
});
