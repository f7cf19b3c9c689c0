import { afterEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { links } from '../platform/links';
import { openInviteUrl, setInviteBase } from '../state/stores/inviteLinks';
import type { SessionPhase } from './session/session';
import { useInboundLinks } from './useInboundLinks';

afterEach(() => vi.restoreAllMocks());

async function setUp(initialUrl: string | null) {
  let open = (_: string) => {};
  vi.spyOn(links, 'initialUrl').mockReturnValue(initialUrl);
  vi.spyOn(links, 'forgetInitialUrl').mockReturnValue();
  vi.spyOn(links, 'onUrl').mockImplementation((listener) => {
    open = listener;
    return () => {};
  });
  setInviteBase('wss://default.example');
  const hook = await renderHook((phase: SessionPhase = 'checking') => useInboundLinks(phase));
  const pending = () => {
    const { pendingInviteCode, pendingFriendHandle } = hook.result.current;
    return [pendingInviteCode, pendingFriendHandle];
  };
  return { hook, pending, open: (url: string) => hook.act(() => open(url)) };
}

test('links wait through the sign-in, each kind for itself, and end with the session', async () => {
  const { hook, pending, open } = await setUp('rozerivu://invite/ab12');
  await hook.rerender('signed-out');
  expect(pending()).toEqual(['AB12', null]);
  await open('ROZERIVU://FRIEND/Ann%231234');
  await open('https://elsewhere.example/invite/zz99');
  await hook.rerender('signed-in');
  expect(pending()).toEqual(['AB12', 'Ann#1234']);
  await hook.act(() => hook.result.current.clearPendingInvite());
  expect([...pending(), hook.result.current.linkPending]).toEqual([null, 'Ann#1234', true]);
  expect(links.forgetInitialUrl).toHaveBeenCalled();
  await hook.act(() => openInviteUrl('https://default.example/invite/cd34'));
  expect(pending()).toEqual(['CD34', 'Ann#1234']);
  await hook.rerender('signed-out');
  expect([...pending(), hook.result.current.linkPending]).toEqual([null, null, false]);
});

test.each([
  ['own', 'EF56'],
  ['default', null],
])('an invite to the %s server is judged once it is known which one is the person’s', async (host, code) => {
  const { hook, pending } = await setUp(`https://${host}.example/invite/ef56`);
  setInviteBase('wss://own.example');
  await hook.rerender('signed-out');
  expect(pending()).toEqual([code, null]);
});
