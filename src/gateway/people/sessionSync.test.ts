import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import type { Frame } from '../contracts';
import { createSessionSync, REVOKE_WAIT_MS } from './sessionSync';

const device = (id: string) => ({ id, current: id === 'me' });

function setUp({ live = true } = {}) {
  const clock = createFakeClock();
  const sent: Frame[] = [];
  const sync = createSessionSync({
    clock,
    awaitLive: async () => live,
    send: (frame) => sent.push(frame) > 0,
  });
  const list = (...ids: string[]) => sync.handle({ type: 'sessions', sessions: ids.map(device) });
  const take = () => sent.splice(0).map(({ type }) => type);
  return { clock, sync, list, take };
}

test('a list counts as fresh on the connection and for the screen that asked for it', () => {
  const { sync, list, take } = setUp();
  const fresh = () => sync.api.sessionsFresh;
  sync.api.requestSessions();
  list('me');
  expect([fresh(), take()]).toEqual([true, ['sessions-req']]);
  sync.handle({ type: 'auth-ok' });
  expect([fresh(), take()]).toEqual([false, ['sessions-req']]);
  list('me', 'thief');
  expect(fresh()).toBe(true);
  sync.api.releaseSessions();
  expect([fresh(), sync.api.sessions?.length]).toEqual([false, 2]);
  sync.handle({ type: 'auth-ok' });
  expect(take()).toEqual([]);
});

test('a device is signed out once a list lacks it', async () => {
  const { clock, sync, list, take } = setUp();
  list('me', 'phone', 'tablet');
  const phone = sync.api.revokeSession('phone');
  const others = sync.api.revokeOtherSessions();
  await clock.advance(0);
  expect([...sync.api.sessionsEnding]).toEqual(['phone', 'tablet']);
  list('me', 'tablet');
  expect(await phone).toBe(true);
  // A device that has signed in since was not meant.
  list('me', 'new');
  expect(await others).toBe(true);
  expect([sync.api.sessionsEnding.size, take()]).toEqual([0, ['session-revoke', 'session-revoke-others']]);
});

test('a sign-out without an answer is checked once more, and then counts as failed', async () => {
  const silent = setUp();
  const ended = silent.sync.api.revokeSession('phone');
  await silent.clock.advance(REVOKE_WAIT_MS);
  expect(silent.take()).toEqual(['session-revoke', 'sessions-req']);
  silent.list('me', 'phone');
  await silent.clock.advance(REVOKE_WAIT_MS);
  expect([await ended, silent.sync.api.sessionsEnding.size]).toEqual([false, 0]);

  const offline = setUp({ live: false });
  expect(await offline.sync.api.revokeSession('phone')).toBe(false);
  expect(offline.take()).toEqual([]);
});
