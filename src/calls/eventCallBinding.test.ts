import { beforeEach, expect, type Mock, test, vi } from 'vitest';
import { createEventSync, type EventSync } from '../gateway/community/eventSync';
import { createPendingChanges } from '../gateway/pendingChanges';

import { createFakeClock, type FakeClock } from '../platform/doubles/clock';
import type { CommunityEvent } from '../vocabulary/community/communities';
import { createEventCallBinding, type EventCallBindingEngine } from './eventCallBinding';

const HOUR = 3_600_000;

let clock: FakeClock;
let events: EventSync;
let binding: EventCallBindingEngine;
let communities: { all: Set<string>; isLoaded: boolean; rosters: Set<string>; requestRoster: Mock };
const notify = vi.fn();
const askToRejoin = vi.fn();
const leave = vi.fn();

beforeEach(() => {
  clock = createFakeClock();
  notify.mockClear();
  askToRejoin.mockClear();
  leave.mockReset();
  communities = { all: new Set(['k']), isLoaded: true, rosters: new Set(), requestRoster: vi.fn() };
  events = createEventSync({
    clock,
    selfId: () => 'me',
    pendingChanges: createPendingChanges(),
    send: () => true,
    awaitLive: async () => false,
  });
  binding = createEventCallBinding({
    clock,
    notify,
    askToRejoin,
    leave,
    gateway: {
      get events() {
        return events.api;
      },
      get communities() {
        return communities;
      },
      subscribe: events.subscribe,
    },
  });
  binding.follow({ inCall: true, room: 'r', authEpoch: 1 });
  binding.bind('k', 'e', 'r');
});

function report(live: boolean, startsIn = 0) {
  const startsAt = clock.now() + startsIn;
  const event = { id: 'e', startsAt, endsAt: startsAt + HOUR, live } as CommunityEvent;
  events.handle({ type: 'community-events', communityId: 'k', events: [event] });
  return binding.get()?.phase;
}

test('a call that moved to another room can be rejoined, and a failure to do so is reported', async () => {
  expect([report(false), report(true), report(false)]).toEqual(['pending', 'live', 'released']);
  clock.setNow(clock.now() - HOUR);
  await clock.advance(10_000);
  expect([report(true), report(true)]).toEqual(['moved', 'moved']);
  expect(binding.get()?.eventId).toBe('e');
  expect(askToRejoin).toHaveBeenCalledTimes(1);
  askToRejoin.mock.calls[0]![0]();
  await clock.advance(0);
  expect(notify).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('offline'));
});

test('requests the members of the community until they are known', () => {
  const { requestRoster, rosters } = communities;
  requestRoster.mockClear();
  report(true);
  expect(requestRoster).toHaveBeenCalledWith('k');
  rosters.add('k');
  requestRoster.mockClear();
  report(false);
  expect(requestRoster).not.toHaveBeenCalled();
});

test('a meeting that cannot be joined any more offers no way back', async () => {
  for (const live of [true, false]) report(live, -5 * HOUR);
  await clock.advance(HOUR);
  report(true, -5 * HOUR);
  expect(binding.get()?.phase).toBe('moved');
  expect(askToRejoin).not.toHaveBeenCalled();
});

test('the call ends with the membership, but not because a sign-out emptied the list', () => {
  communities = { ...communities, all: new Set(), isLoaded: false };
  report(true);
  expect(leave).not.toHaveBeenCalled();
  communities = { ...communities, isLoaded: true };
  report(false);
  report(true);
  expect(leave).toHaveBeenCalledTimes(1);
  expect(notify).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('no longer in that community'));
});

test('a binding counts only in its own room and account', () => {
  const pinned = vi.spyOn(events.api, 'pinCommunityEvents');
  binding.follow({ inCall: true, room: 'other', authEpoch: 1 });
  expect(binding.get()).toBeNull();
  binding.follow({ inCall: true, room: 'r', authEpoch: 1 });
  expect(binding.get()).toMatchObject({ eventId: 'e' });
  binding.follow({ inCall: true, room: 'r', authEpoch: 2 });
  expect(binding.get()).toBeNull();
  expect(pinned.mock.calls.map(([communityId]) => communityId)).toEqual([null, 'k', null]);
});
