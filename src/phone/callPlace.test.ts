import { expect, test } from 'vitest';
import { type CallState, NO_CALL } from '../calls/controller/types';
import { createStore, patch } from '../state/store';
import { callInFront } from '../state/stores/callInFront';
import { createCallPlace } from './callPlace';

test('a call covers the app until it is minimised, and the next call covers it again', () => {
  const call = createStore<CallState>(NO_CALL);
  const ringing = createStore<object | null>(null);
  const hasApp = createStore(true);
  const { api, start } = createCallPlace({
    calls: { call, ringing } as never,
    hasApp,
  });
  const stop = start();
  const now = () => [api.get(), callInFront.get()];

  api.minimise();
  ringing.set({});
  expect(now()).toEqual(['ring', true]);
  api.minimise();
  patch(call, { phase: 'active' });
  ringing.set(null);
  expect(now()).toEqual(['screen', true]);
  api.minimise();
  expect(now()).toEqual(['bar', false]);
  api.restore();
  expect(now()).toEqual(['screen', true]);
  api.minimise();

  // The phone is locked: only the call may be seen.
  hasApp.set(false);
  expect(now()).toEqual(['screen', true]);

  hasApp.set(true);
  patch(call, { phase: 'idle' });
  expect(now()).toEqual([null, false]);
  patch(call, { phase: 'ringing-out' });
  expect(now()).toEqual(['screen', true]);
  stop();
  expect(callInFront.get()).toBe(false);
});
