import { expect, test, vi } from 'vitest';
import type { Ringer, RingerEvent } from '../platform/notifications/ringer';
import { DEFAULT_SERVER_URL, JOIN_TOKEN } from '../vocabulary/config';
import { httpBase } from '../vocabulary/server';
import { createCallNotify } from './callNotify';

function setUp(serverUrl: string | null = null) {
  const listeners = new Map<RingerEvent, () => void>();
  const ringer = {
    showIncomingCall: vi.fn<Ringer['showIncomingCall']>(),
    cancel: vi.fn(),
    isRinging: () => true,
    canUseFullScreenIntent: () => false,
    openFullScreenIntentSettings: () => {},
    addListener(event, listener) {
      listeners.set(event, listener);
      return () => void listeners.delete(event);
    },
  } satisfies Ringer;
  const getServerUrl = async () => {
    if (serverUrl === 'unreadable') throw new Error('The store is broken');
    return serverUrl;
  };
  return { ringer, listeners, calls: createCallNotify(ringer, { getServerUrl }) };
}

test.each([
  ['wss://own.example/', 'https://own.example/call/decline'],
  ['ws://public.example', `${httpBase(DEFAULT_SERVER_URL)}/call/decline`],
  ['unreadable', `${httpBase(DEFAULT_SERVER_URL)}/call/decline`],
])('with %s stored, a call is declined at %s', async (stored, url) => {
  const { ringer, calls } = setUp(stored);
  await calls.displayIncomingCallNotification('room', 'nonce');
  await calls.displayIncomingCallNotification('room');
  expect(ringer.showIncomingCall.mock.calls).toEqual([
    [null, 'room', 'nonce', url, JOIN_TOKEN],
    [null, 'room', null, null, null],
  ]);
});

test('the actions on the ringer are heard until the listener leaves, and without a ringer nothing fails', () => {
  const { listeners, calls } = setUp();
  const actions = { onAnswer: vi.fn(), onDecline: vi.fn(), onRingStart: vi.fn() };
  const leave = calls.addCallActionListener(actions);
  listeners.get('onDecline')?.();
  expect([actions.onDecline.mock.calls.length, listeners.size]).toEqual([1, 3]);
  leave();
  expect(listeners.size).toBe(0);

  const without = createCallNotify(null, { getServerUrl: async () => null });
  without.addCallActionListener(actions)();
  without.showIncomingCall('Ann');
  expect([without.isRinging(), without.canUseFullScreenIntent()]).toEqual([false, true]);
});
