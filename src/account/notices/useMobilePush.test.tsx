import { StrictMode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { createListeners } from '../../platform/listeners';
import { push } from '../../platform/push';
import { secureStore } from '../../platform/secureStore';
import { useMobilePush } from './useMobilePush';

afterEach(() => vi.restoreAllMocks());

async function setUp() {
  const refreshed = createListeners<string>();
  vi.spyOn(push, 'getToken').mockResolvedValue('first');
  vi.spyOn(push, 'onTokenRefresh').mockImplementation(refreshed.add);
  const sent: string[] = [];
  const register = vi.fn((token: string, _device?: string, key?: string) => {
    sent.push(`register ${token} with a key of ${key?.length}`);
    return true;
  });
  const unregister = vi.fn((token: string) => {
    sent.push(`unregister ${token}`);
    return true;
  });
  const hook = await renderHook(
    (authed: boolean = false) => useMobilePush({ authed, register, unregister }),
    { wrapper: StrictMode },
  );
  return { hook, refreshed, sent };
}

test('each sign-in and each new token registers once, a forced sign-out keeps the key', async () => {
  const { hook, refreshed, sent } = await setUp();
  await hook.rerender(true);
  await expect.poll(() => sent).toEqual(['register first with a key of 44']);
  await hook.act(() => refreshed.call('second'));
  await expect.poll(() => sent.at(-1)).toBe('register second with a key of 44');
  const key = await secureStore.get('rozerivu.notifKey');
  await hook.rerender(false);
  expect(sent.slice(2)).toEqual(['unregister second']);
  expect(await secureStore.get('rozerivu.notifKey')).toBe(key);
});

test('a sign-out by the person unregisters first and deletes the key, even in the middle of a registration', async () => {
  const { hook, sent } = await setUp();
  await hook.rerender(true);
  await expect.poll(() => sent).toHaveLength(1);
  hook.result.current.unregisterNow();
  await hook.rerender(false);
  expect(sent.slice(1)).toEqual(['unregister first']);
  await hook.rerender(true);
  hook.result.current.unregisterNow();
  await hook.rerender(false);
  await expect.poll(() => secureStore.get('rozerivu.notifKey')).toBeNull();
  expect(sent.slice(2)).toEqual(['unregister first']);
});
