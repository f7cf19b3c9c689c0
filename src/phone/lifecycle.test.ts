import { expect, test } from 'vitest';
import type { SessionState } from '../account/session/session';
import { createStore } from '../state/store';
import { createLifecycle } from './lifecycle';

const ann = { id: 'ann' } as SessionState['self'];

function setUp(first: Partial<SessionState> = {}) {
  const session = createStore<SessionState>({
    phase: 'checking',
    self: null,
    serverUrl: 'wss://home',
    authEpoch: 0,
    signOutNotice: null,
    ...first,
  });
  const change = (patch: Partial<SessionState>) => session.set({ ...session.get(), ...patch });
  const done: string[] = [];
  const note = (name: string) => (value?: unknown) => void done.push(`${name} ${value ?? ''}`.trim());
  const lifecycle = createLifecycle({
    session: {
      ...session,
      async logout() {
        change({ phase: 'signed-out', self: null, authEpoch: session.get().authEpoch + 1 });
        done.push('tell the server');
      },
    },
    services: [
      () => {
        done.push('services');
        return note('end services');
      },
    ],
    connect: (serverUrl, authEpoch) => void done.push(`connect ${serverUrl} ${authEpoch}`),
    disconnect: note('disconnect'),
    setWriter: note('writer'),
    setSignedIn: note('signed in'),
    dropOpened: note('drop what was opened'),
    clear: note('clear'),
    takeLeave: note('take leave'),
  });
  /** Returns what was done since it was last asked. */
  const since = () => done.splice(0);
  return { lifecycle, change, since };
}

test('nothing runs before the stored session is read', () => {
  const { lifecycle, change, since } = setUp();
  const stop = lifecycle.start();
  expect(since()).toEqual([]);
  change({ phase: 'signed-in' });
  expect(since()).toEqual(['services', 'writer', 'connect wss://home 0', 'signed in true']);
  change({ self: ann });
  expect(since()).toEqual(['writer ann', 'connect wss://home 0']);
  stop();
  change({ phase: 'signed-out' });
  expect(since()).toEqual(['end services', 'disconnect']);
});

test('a sign-out tells the server on the old connection, and leaves nothing for the next person', async () => {
  const { lifecycle, since } = setUp({ phase: 'signed-in', self: ann });
  lifecycle.start();
  since();
  await lifecycle.signOut();
  expect(since()).toEqual([
    'take leave',
    'writer',
    'connect wss://home 1',
    'drop what was opened',
    'clear',
    'signed in false',
    'tell the server',
  ]);
});

test('a phone that starts signed out keeps the link that opened the app, and may choose another server', () => {
  const { lifecycle, change, since } = setUp({ phase: 'signed-out' });
  lifecycle.start();
  expect(since().slice(-3)).toEqual(['connect wss://home 0', 'clear', 'signed in false']);
  change({ serverUrl: 'wss://other' });
  expect(since()).toEqual(['connect wss://other 0']);
});
