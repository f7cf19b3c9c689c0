import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import type { CommunityTapTarget } from '../../account/notices/useNotificationDeepLink';
import type { MobileGateway } from '../../phone/mobileGateway';
import { createListeners } from '../../platform/listeners';
import { PERM } from '../../vocabulary/community/permissions';
import { type ShellStep, startShell } from './shellView';
import { useCommunityTaps } from './useCommunityTaps';

const request: CommunityTapTarget = { kind: 'time', communityId: 'works', requestId: 'r1' };

async function tapped(target: CommunityTapTarget) {
  const known = {
    communities: new Map(),
    communitiesLoaded: false,
    communityPerms: new Map([['works', { community: PERM.APPROVE_LEAVE, channels: {} }]]),
  };
  const listeners = createListeners<void>();
  const gateway = Object.assign(known, { subscribe: listeners.add }) as unknown as MobileGateway;
  let state = startShell(null, 'me');
  const clear = vi.fn();
  const uncover = vi.fn();
  const change = (step: ShellStep) => {
    state = step(state);
  };
  const hook = await renderHook(
    (threadOpen = false) =>
      useCommunityTaps({
        gateway,
        tap: { target, clear },
        threadOpen,
        hasTimeScreens: true,
        change,
        uncover,
      }),
    { initialProps: false },
  );
  return {
    hook,
    clear,
    uncover,
    state: () => state,
    learn: (ids: readonly string[], loaded: boolean) =>
      hook.act(() => {
        known.communities = new Map(ids.map((id) => [id, {}]));
        known.communitiesLoaded = loaded;
        listeners.call();
      }),
  };
}

test('a tap waits for its community and then leads there', async () => {
  const tap = await tapped(request);
  expect(tap.clear).not.toHaveBeenCalled();
  await tap.learn(['works'], true);
  expect(tap.state().time).toMatchObject({ view: 'approvals', focusRequestId: 'r1' });
  expect([tap.uncover, tap.clear].map((call) => call.mock.calls.length)).toEqual([1, 1]);
});

test('an event opens over whatever is shown', async () => {
  const tap = await tapped({ kind: 'event', communityId: 'works', eventId: 'e1' });
  await tap.learn(['works'], false);
  expect(tap.state().events).toEqual({ communityId: 'works', focusEventId: 'e1' });
  expect(tap.uncover).not.toHaveBeenCalled();
});

test('a tap goes with its community, or when the person has gone on to a conversation', async () => {
  const gone = await tapped(request);
  await gone.learn(['club'], true);
  const passed = await tapped(request);
  await passed.hook.rerender(true);
  for (const { clear, state } of [gone, passed]) {
    expect(clear).toHaveBeenCalledOnce();
    expect(state().time).toBeNull();
  }
});
