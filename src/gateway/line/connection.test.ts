import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeSockets } from '../../platform/doubles/socket';
import { dmSends } from '../chats/sends';
import type { ConnectionSyncs, GatewayAdapter, OutboxEntry } from '../contracts';
import { createHub } from '../hub';
import { createGatewayChannel } from './channel';
import { createGatewayConnection } from './connection';

const STUN = { urls: 'stun:here' };
const AUTH_OK = {
  type: 'auth-ok',
  self: { id: 'me' },
  sessionId: 's1',
  features: { search: true, avatars: 1 },
};

function setUp(adapter: Partial<GatewayAdapter> = {}) {
  vi.restoreAllMocks();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const clock = createFakeClock();
  const { open, sockets, last } = createFakeSockets();
  const channel = createGatewayChannel();
  const send = channel.sender(dmSends);
  /** What reached the synchronisers and the account, in order. */
  const events: string[] = [];
  const syncs: ConnectionSyncs = {
    ...createHub({}),
    offer: ({ type }) => events.push(type),
    reset: () => events.push('reset'),
    restoreOutbox: (entries) => events.push(`restored ${entries.length}`),
    outboxDropped: (entries) => events.push(`dropped ${entries.length}`),
    hello: () => ({ aiDms: true }),
  };
  const engine = createGatewayConnection(
    channel,
    {
      adapterFor: () => ({
        getSessionToken: async () => 'token',
        platform: 'web',
        stunServers: [STUN],
        ...adapter,
      }),
      syncs,
      onAuth: (self, reason) => events.push(self ? `in ${self.id}` : `out ${reason}`),
    },
    { clock, openSocket: open },
  );
  const start = async () => {
    engine.connect('ws://server', 1);
    last().accept();
    await clock.advance(0);
    events.length = 0;
  };
  const types = () => last().frames.map(({ type }) => type);
  return { clock, sockets, last, channel, send, events, engine, start, types };
}

const queued = (clock: { now(): number }): OutboxEntry => ({
  msg: { type: 'dm-send', body: 'Hi', clientNonce: 'n' },
  queuedAt: clock.now(),
});

test('the hello carries what the adapter gives, and leaves out the fields that it fails to give', async () => {
  const { last, start } = setUp({
    joinToken: '',
    getAppVersion: () => Promise.reject(new Error('no version')),
    getAppBuild: () => null,
    getPresence: () => 'background',
    onSessionToken: async () => true,
    mediaKinds: ['image'],
  });
  await start();
  expect(last().frames).toEqual([
    { type: 'ping' },
    {
      type: 'hello',
      mediaKinds: ['image'],
      sessionToken: 'token',
      presence: 'background',
      platform: 'web',
      rotateTokens: true,
      aiDms: true,
    },
  ]);
});

test('a hello that was slow to build does not go out on the next socket', async () => {
  const answers: ((token: string) => void)[] = [];
  const { clock, engine, last, types } = setUp({
    getSessionToken: () => new Promise((resolve) => answers.push(resolve)),
  });
  engine.connect('ws://server', 1);
  last().accept();
  await clock.advance(0);
  last().drop();
  await clock.advance(1000);
  last().accept();
  await clock.advance(0);
  for (const answer of answers) answer('token');
  await clock.advance(0);
  expect([answers.length, types()]).toEqual([2, ['ping', 'hello']]);
});

test('signing in tells the account first, then every synchroniser, and flushes last', async () => {
  const { channel, send, events, engine, last, start, types } = setUp();
  await start();
  send({ type: 'dm-send', body: 'Hi' });
  const listener = vi.fn();
  engine.subscribe(listener);
  last().deliver(AUTH_OK);
  expect(events).toEqual(['in me', 'auth-ok']);
  expect(types().slice(2)).toEqual(['ping', 'turn-request', 'dm-send']);
  expect(engine.api).toMatchObject({ features: { search: true }, authed: true, presenceLive: true });
  expect([engine.api.features.avatars, engine.api.getSessionId()]).toEqual([undefined, 's1']);
  expect([channel.selfId, listener.mock.calls.length]).toEqual(['me', 1]);
  const { features } = engine.api;
  last().deliver({ type: 'features-update', features: { search: true } });
  expect(engine.api.features).toBe(features);
});

test('presence stays live for three seconds after the connection is lost, and no longer', async () => {
  const { clock, engine, last, start } = setUp();
  await start();
  last().deliver(AUTH_OK);
  last().drop();
  await clock.advance(2000);
  expect([engine.api.authed, engine.api.presenceLive]).toEqual([false, true]);
  last().accept();
  last().deliver(AUTH_OK);
  await clock.advance(5000);
  expect(engine.api.presenceLive).toBe(true);
  last().drop();
  await clock.advance(3000);
  expect(engine.api.presenceLive).toBe(false);
});

test.each([
  [{ type: 'rejected', reason: 'session-revoked' }, 'revoked'],
  [{ type: 'rejected', reason: 'session-expired' }, 'expired'],
  [{ type: 'auth-failed', reason: 'expired' }, 'expired'],
  [{ type: 'auth-failed' }, 'auth-failed'],
])('%o signs the account out', async (frame, reason) => {
  const { channel, send, clock, events, engine, last, start } = setUp();
  await start();
  last().deliver(AUTH_OK);
  last().drop();
  send({ type: 'dm-send', body: 'Hi' });
  await clock.advance(1000);
  last().accept();
  await clock.advance(0);
  events.length = 0;
  last().deliver(frame);
  // Frames still on their way when the session ended must not bring the account back.
  last().deliver({ type: 'dm' });
  last().deliver({ type: 'self-updated', self: { id: 'me' } });
  // Unsent texts stay for the same person's next sign-in, unless the session was revoked.
  expect(events).toEqual([...(reason === 'revoked' ? ['dropped 1'] : []), 'reset', `out ${reason}`]);
  expect([engine.api.authed, engine.api.features, engine.api.getSessionId()]).toEqual([false, {}, null]);
  expect([channel.selfId, send({ type: 'dm-send', body: 'Hi' })]).toEqual([null, false]);
});

test('other refusals keep the account signed in', async () => {
  const { events, engine, last, start } = setUp();
  await start();
  last().deliver({ type: 'rejected', reason: 'throttled' });
  const tooOld = { type: 'auth-failed', reason: 'update-required', minVersion: '2.0' };
  last().deliver(tooOld);
  const { updateRequired } = engine.api;
  last().deliver(tooOld);
  expect([events, updateRequired]).toEqual([[], { minVersion: '2.0' }]);
  expect(engine.api.updateRequired).toBe(updateRequired);
  last().deliver(AUTH_OK);
  expect(engine.api.updateRequired).toBeNull();
});

test.each([
  ['refuses visitors ends no session', null, []],
  ['has refused a session can still revoke it', 'token', ['out auth-failed', 'out revoked']],
])('a server that %s', async (_, token, ends) => {
  const { events, last, start } = setUp({ getSessionToken: async () => token });
  await start();
  last().deliver({ type: 'auth-failed', reason: 'unknown-session' });
  last().deliver({ type: 'rejected', reason: 'session-required' });
  expect(events.filter((event) => event !== 'reset')).toEqual(ends);
});

test('saved sends come back once they are loaded, unless the server has ended the session meanwhile', async () => {
  for (const signedOut of [false, true]) {
    let finish = (_: OutboxEntry[]) => {};
    const outbox = {
      open: () => new Promise<OutboxEntry[]>((resolve) => (finish = resolve)),
      save: vi.fn(),
    };
    const { clock, events, last, start, types } = setUp({ outbox });
    await start();
    last().deliver(signedOut ? { type: 'rejected', reason: 'session-revoked' } : AUTH_OK);
    events.length = 0;
    finish([queued(clock)]);
    await clock.advance(0);
    expect([events, types().includes('dm-send')]).toEqual(signedOut ? [[], false] : [['restored 1'], true]);
  }
});

test('a new account epoch starts from nothing and hears no more of the old client', async () => {
  const { channel, send, events, engine, last, sockets, start } = setUp();
  expect(send({ type: 'dm-send', body: 'Hi' })).toBe(false);
  await start();
  last().deliver(AUTH_OK);
  events.length = 0;
  engine.connect('ws://server', 1);
  expect(sockets.length).toBe(1);
  engine.connect('ws://server', 2);
  sockets[0]?.deliver({ type: 'dm' });
  expect([events, sockets.length, engine.api.authed]).toEqual([['reset'], 2, false]);
  engine.connect(null, 2);
  expect([sockets.length, channel.client]).toEqual([2, null]);
});

test('relay credentials are renewed after four fifths of their life', async () => {
  const { clock, engine, last, start, types } = setUp();
  await start();
  last().deliver({ type: 'auth-ok', self: { id: 'me' } });
  const turn = { urls: 'turn:there' };
  const requests = () => types().filter((type) => type === 'turn-request').length - 1;
  expect(engine.api.getIceServers()).toEqual([STUN]);
  last().deliver({ type: 'turn-credentials', iceServers: [turn], ttlSec: 3600 });
  expect(engine.api.getIceServers()).toEqual([STUN, turn]);
  await clock.advance(2_879_999);
  expect(requests()).toBe(0);
  await clock.advance(1);
  expect(requests()).toBe(1);
  last().deliver({ type: 'turn-credentials', iceServers: [turn], ttlSec: 0 });
  last().deliver({ type: 'turn-credentials', iceServers: [turn], ttlSec: 'soon' });
  await clock.advance(10_000_000);
  expect(requests()).toBe(1);
});

test('a rotated session token is acknowledged only when it was kept', async () => {
  const keep = vi.fn(async (token: string) => token === 'good');
  const { clock, last, start, types } = setUp({ onSessionToken: keep });
  await start();
  last().deliver({ type: 'session-token', token: 'bad' });
  await clock.advance(0);
  expect([keep.mock.calls.length, types().includes('session-token-ack')]).toEqual([1, false]);
  last().deliver({ type: 'session-token', token: 'good' });
  await clock.advance(0);
  expect(types().at(-1)).toBe('session-token-ack');
});
