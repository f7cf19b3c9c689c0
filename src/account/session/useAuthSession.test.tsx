import { StrictMode } from 'react';
import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { secureTokenStore } from '../../state/stores/secureTokenStore';
import { useAuthSession } from './useAuthSession';

test('the stored session is read once for a root that React mounts twice', async () => {
  await secureTokenStore.setToken('secret');
  const abortSendsForAccount = vi.fn();
  const hook = await renderHook(() => useAuthSession({ abortSendsForAccount }), { wrapper: StrictMode });
  const { onGatewayAuth } = hook.result.current;
  await expect.poll(() => hook.result.current.phase).toBe('signed-in');
  expect(await hook.result.current.getSessionToken(hook.result.current.serverUrl)).toBe('secret');
  const self = { id: 'ann', username: 'Ann#0001', displayName: 'Ann' };
  await hook.act(() => onGatewayAuth({ ...self, customStatus: null, lastIdentityChangeAt: null }));
  expect(hook.result.current.self?.displayName).toBe('Ann');
  await hook.act(() => onGatewayAuth(null, 'expired'));
  expect(hook.result.current).toMatchObject({ phase: 'signed-out', self: null, onGatewayAuth });
  const told = abortSendsForAccount.mock.calls.map(([userId]) => userId);
  expect([told[0], ...told.slice(-2)]).toEqual([null, 'ann', null]);
  await expect.poll(() => secureTokenStore.getToken()).toBeNull();
});
