import { expect, test } from 'vitest';
import type { IncomingCall } from '../calls/callInvites';
import { createFakeAppState } from '../platform/doubles/appState';
import { createStore } from '../state/store';
import { followRinging } from './ringingNotice';

test('a call that rings behind other apps has a notification for as long as it rings, and none in front', () => {
  const told: string[] = [];
  const appState = createFakeAppState();
  const ringing = createStore<IncomingCall | null>(null);
  const from = (displayName: string, roomId: string) =>
    ({ from: { displayName }, kind: 'voice', roomId }) as IncomingCall;
  const end = followRinging({
    ringing,
    appState,
    display: (name, line) => told.push(`${name} ${line}`),
    cancel: () => told.push('gone'),
  });
  // The service worker may have told of the call before the app was opened.
  expect(told).toEqual(['gone']);
  ringing.set(from('Ann', 'a'));
  told.length = 0;
  appState.become('background');
  ringing.set(null);
  ringing.set(from('Ben', 'b'));
  appState.become('active');
  end();
  expect(told).toEqual(['Ann is calling…', 'gone', 'Ben is calling…', 'gone', 'gone']);
});
