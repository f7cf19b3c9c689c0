import { StrictMode } from 'react';
import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { clearFriendsTap, friendsTapPending } from '../../state/stores/friendsTap';
import { openSecretPeer, openSecretThread } from '../../state/stores/openSecretThread';
import type { SessionPhase } from '../session/session';
import { rememberNotificationTap } from './tapStore';
import { useNotificationDeepLink } from './useNotificationDeepLink';

async function setUp() {
  const open: Record<string, unknown> = {};
  const setter = (name: string) => (value: unknown) => {
    open[name] = value;
  };
  const closeProfile = vi.fn();
  const hook = await renderHook(
    (phase: SessionPhase = 'checking') =>
      useNotificationDeepLink({
        phase,
        openDm: setter('dm'),
        openGroup: setter('group'),
        openChannel: setter('channel'),
        closeProfile,
      }),
    { wrapper: StrictMode },
  );
  return { hook, open, closeProfile, target: () => hook.result.current.communityTap.target };
}

test('a tap waits until somebody is signed in, and goes with a sign-out', async () => {
  const { hook, target } = await setUp();
  rememberNotificationTap('time:c:r', 'approve');
  expect(target()).toBeNull();
  await hook.rerender('signed-in');
  expect(target()).toEqual({ kind: 'time', communityId: 'c', requestId: 'r', intent: 'approve' });
  await hook.rerender('signed-out');
  expect(target()).toBeNull();
  rememberNotificationTap('event:c:e');
  await hook.rerender('signed-in');
  expect(target()).toBeNull();
  await hook.act(() => rememberNotificationTap('event:c:e'));
  expect(target()).toEqual({ kind: 'event', communityId: 'c', eventId: 'e' });
  await hook.act(() => hook.result.current.communityTap.clear());
  expect(target()).toBeNull();
});

test('exactly the tapped conversation is open afterwards', async () => {
  const { hook, open, closeProfile, target } = await setUp();
  await hook.rerender('signed-in');
  openSecretThread('cleo');
  await hook.act(() => rememberNotificationTap('dm:ann'));
  expect([open, openSecretPeer()]).toEqual([{ dm: 'ann', group: null, channel: null }, null]);
  await hook.act(() => rememberNotificationTap('sdm:ann'));
  expect([open, openSecretPeer()]).toEqual([{ dm: null, group: null, channel: null }, 'ann']);
  expect(closeProfile).toHaveBeenCalledTimes(2);
  hook.result.current.openTag('chan:ch');
  hook.result.current.openTag('channel:c:ch');
  expect(open.channel).toEqual({ communityId: 'c', channelId: 'ch' });
  await hook.act(() => rememberNotificationTap('friends'));
  expect([friendsTapPending(), target()]).toEqual([true, null]);
  clearFriendsTap();
});
