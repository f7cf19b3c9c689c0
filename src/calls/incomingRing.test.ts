import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import type { RingerListener } from './callNotify';
import { createIncomingRing, type RingInputs, ringingCall } from './incomingRing';

const from = { userId: 'ann', username: 'Ann#0001', displayName: 'Ann' };
const incoming = { from, roomId: 'room', kind: 'voice', callTag: 'tag' } as const;
const acceptIncoming = vi.fn();
const declineIncoming = vi.fn();
const call = (phase: 'idle' | 'active') => ({ phase, acceptIncoming, declineIncoming });
const idle: RingInputs = { signedIn: true, updateRequired: false, incoming: null, call: call('idle') };

beforeEach(vi.clearAllMocks);

function start() {
  let buttons!: RingerListener;
  const ringer = {
    isRinging: () => false,
    showIncomingCall: vi.fn(),
    cancelIncomingCallNotification: vi.fn(),
    addCallActionListener: (actions: RingerListener) => {
      buttons = actions;
      return () => {};
    },
  };
  const clock = createFakeClock();
  const ring = createIncomingRing(ringer, clock, idle);
  ring.start();
  return { ring, ringer, clock, buttons };
}

test('the phone’s own ringer starts and stops with the ring in the app', () => {
  const { ring, ringer } = start();
  ring.update({ ...idle, incoming });
  ring.update({ ...idle, incoming, call: call('idle') });
  expect(ringer.showIncomingCall.mock.calls).toEqual([['Ann', 'tag']]);
  expect(ringer.cancelIncomingCallNotification).not.toHaveBeenCalled();
  ring.update(idle);
  expect(ringer.cancelIncomingCallNotification).toHaveBeenCalledOnce();
});

test('a push message that comes late doesn’t make the phone ring during a call', () => {
  const { ring, ringer, buttons } = start();
  buttons.onRingStart?.();
  expect(ringer.cancelIncomingCallNotification).not.toHaveBeenCalled();
  ring.update({ ...idle, call: call('active') });
  ringer.cancelIncomingCallNotification.mockClear();
  buttons.onRingStart?.();
  expect(ringer.cancelIncomingCallNotification).toHaveBeenCalledOnce();
});

test.each<[string, Partial<RingInputs>]>([
  ['during a call', { call: call('active') }],
  ['signed out', { signedIn: false }],
  ['in a version that is too old', { updateRequired: true }],
])('nothing rings %s', (_, state) => {
  const { ring, ringer } = start();
  const inputs = { ...idle, incoming, ...state };
  ring.update(inputs);
  expect(ringingCall(inputs)).toBeNull();
  expect(ringer.showIncomingCall).not.toHaveBeenCalled();
});

test('a press before the call is known does nothing; one during a call waits 15 seconds for its end', async () => {
  const { ring, clock, buttons } = start();
  buttons.onAnswer();
  ring.update({ ...idle, incoming });
  expect(acceptIncoming).not.toHaveBeenCalled();

  const busy = { ...idle, incoming, call: call('active') };
  ring.update(busy);
  buttons.onAnswer();
  await clock.advance(14_999);
  buttons.onDecline();
  await clock.advance(14_999);
  expect(ring.state.get().pressed).toEqual({ action: 'decline', roomId: 'room' });
  ring.update({ ...idle, incoming });
  expect([acceptIncoming, declineIncoming].map((act) => act.mock.calls.length)).toEqual([0, 1]);

  ring.update(busy);
  buttons.onAnswer();
  await clock.advance(15_000);
  ring.update({ ...idle, incoming });
  expect(acceptIncoming).not.toHaveBeenCalled();
});
