import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { createFakeClock } from '../../platform/doubles/clock';
import { takeFaults } from '../../platform/doubles/faults';
import { openNodeSocket } from '../../platform/doubles/nodeSocket';
import { createFakeSockets } from '../../platform/doubles/socket';
import { MAX_FRAME_BYTES } from '../../vocabulary/limits';
import { dmSends, groupSends } from '../chats/sends';
import { communitySends } from '../community/sends';
import type { Frame, OutboxEntry } from '../contracts';
import { friendSends } from '../people/sends';
import { GatewayClient } from './client';
import { now, SentFrames, soon } from './sentFrames';

function setUp() {
  vi.restoreAllMocks();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const clock = createFakeClock();
  const { open, sockets, last } = createFakeSockets();
  const saved: (readonly OutboxEntry[])[] = [];
  const dropped: Frame[] = [];
  const received: Frame[] = [];
  const told: string[] = [];
  const client = new GatewayClient({
    url: 'ws://server',
    openSocket: open,
    clock,
    sentFrames: new SentFrames(dmSends, groupSends, communitySends, friendSends, {
      claimed: now({ signedIn: true }),
      decide: soon(),
    }),
    outboxStore: { save: (entries) => saved.push(entries) },
    onOutboxDrop: (entries) => dropped.push(...entries.map(({ msg }) => msg)),
    onChangeKept: () => told.push('waits'),
    onChangeLost: () => told.push('lost'),
    onChangeInDoubt: () => told.push('may be lost'),
  });
  client.onMessage = (frame) => received.push(frame);
  let isRestored = false;
  const signIn = () => {
    last().accept();
    client.send({ type: 'hello', sessionToken: 't' });
    client.markAuthenticated();
    last().deliver({ type: 'pong' });
    if (!isRestored) client.restoreOutbox([]);
    isRestored = true;
    client.flushOutbox();
  };
  const written = () =>
    last()
      .frames.map(({ type }) => type)
      .filter((type) => type !== 'ping' && type !== 'hello');
  return { clock, sockets, last, saved, dropped, received, told, client, signIn, written };
}

const message = (body: string): Frame => ({ type: 'dm-send', toUserId: 'u1', body, clientNonce: body });

test('each stage of the connection writes, keeps or drops a frame by its type', () => {
  const { client, last, written, signIn } = setUp();
  const types = ['dm-send', 'set-presence', 'claimed'];
  const sendAll = () => types.map((type) => client.send({ type }));
  client.connect();
  expect([sendAll(), client.outboxSize]).toEqual([[false, false, false], 1]);
  last().accept();
  client.send({ type: 'hello', sessionToken: 't' });
  expect([sendAll(), client.outboxSize]).toEqual([[false, true, false], 2]);
  signIn();
  expect(sendAll()).toEqual([true, true, true]);
  expect(written()).toEqual(['set-presence', 'dm-send', 'dm-send', ...types]);
});

test('a text written before the saved ones were read goes out after them', () => {
  const { client, clock, last, written } = setUp();
  client.connect();
  last().accept();
  client.send({ type: 'hello', sessionToken: 't' });
  client.markAuthenticated();
  expect([client.send(message('new')), client.send({ type: 'dm-read' })]).toEqual([false, true]);
  client.flushOutbox();
  expect(written()).toEqual(['dm-read']);
  client.restoreOutbox([{ msg: message('old'), queuedAt: clock.now() - 1 }]);
  client.flushOutbox();
  expect(last().frames.flatMap(({ body }) => body ?? [])).toEqual(['old', 'new']);
});

test('without an account nothing is kept for later', () => {
  const { client, last } = setUp();
  client.connect();
  last().accept();
  client.send({ type: 'hello' });
  expect([client.send(message('a')), client.outboxSize]).toEqual([false, 0]);
  client.send({ type: 'hello', botToken: 'b' });
  client.send(message('a'));
  expect(client.outboxSize).toBe(1);
  client.markSignedOut();
  client.send(message('b'));
  expect(client.outboxSize).toBe(1);
});

test('the outbox queues a request once, drops a leave when the call is joined again, and reports what had to make room', () => {
  const { client, dropped, saved } = setUp();
  client.send({ type: 'dm-history-req', withUserId: 'u1' });
  client.send({ withUserId: 'u1', type: 'dm-history-req' });
  client.send({ type: 'voice-leave', channelId: 'c1' });
  client.send({ type: 'voice-leave', channelId: 'c2' });
  client.send({ type: 'voice-join', channelId: 'c1' });
  expect(saved.at(-1)?.map(({ msg }) => msg.channelId ?? msg.type)).toEqual(['dm-history-req', 'c2']);
  for (let n = 0; n < 49; n++) client.send({ type: 'dm-react', messageId: `${n}` });
  expect([client.outboxSize, dropped.map(({ type }) => type)]).toEqual([50, ['dm-history-req']]);
  client.clearOutbox();
  expect([dropped.length, saved.at(-1)]).toEqual([51, []]);
});

test('however many texts wait, all go out in their order, at most 50 frames between two heartbeats', async () => {
  const { client, clock, last, dropped, signIn, written } = setUp();
  const bodies = Array.from({ length: 120 }, (_, n) => `${n}`);
  const texts = () => last().frames.flatMap(({ body }) => body ?? []);
  client.connect();
  client.send({ type: 'dm-edit', messageId: 'm' });
  for (const body of bodies) client.send(message(body));
  signIn();
  client.send(message('newest'));
  expect([written()[0], texts()]).toEqual(['dm-edit', bodies.slice(0, 49)]);
  for (const [answered, sent] of [
    [9, 59],
    [59, 109],
    [109, 121],
  ] as const) {
    for (const body of texts().slice(0, answered)) client.sends.settle(`${body}`);
    await clock.advance(15_000);
    last().deliver({ type: 'pong' });
    expect(texts().length).toBe(sent);
  }
  expect([texts(), dropped]).toEqual([[...bodies, 'newest'], []]);
});

test('a socket that fails midway through a flush loses nothing and repeats nothing', async () => {
  const { client, clock, last, sockets, saved, signIn, written } = setUp();
  client.connect();
  for (const body of ['a', 'b', 'c']) client.send(message(body));
  const socket = last();
  const send = socket.send.bind(socket);
  socket.send = (text) => {
    if (text.includes('"b"')) throw new Error('buffer full');
    send(text);
  };
  signIn();
  expect(saved.at(-1)?.map(({ msg, writtenAt }) => [msg.body, writtenAt !== undefined])).toEqual([
    ['a', true],
    ['b', false],
    ['c', false],
  ]);
  client.sends.settle('a');
  socket.drop();
  await clock.advance(1000);
  signIn();
  expect(sockets.flatMap(({ frames }) => frames.flatMap(({ body }) => body ?? []))).toEqual(['a', 'b', 'c']);
  expect([written().length, client.outboxSize]).toEqual([2, 0]);
});

test('restored entries take their place by date, expired ones are reported', () => {
  const { client, clock, dropped, saved } = setUp();
  client.send(message('now'));
  const entry = (body: string, age: number) => ({ msg: message(body), queuedAt: clock.now() - age });
  client.restoreOutbox([entry('old', 864e5), entry('late', 10), entry('early', 20)]);
  expect(saved.at(-1)?.map(({ msg, failed }) => [msg.body, failed])).toEqual([
    ['old', 'outbox-dropped'],
    ['early', undefined],
    ['late', undefined],
    ['now', undefined],
  ]);
  expect(dropped.map(({ body }) => body)).toEqual(['old']);
});

test('a text stays in the outbox until it is settled, and later texts to the same place wait for that after a reconnect', async () => {
  const { client, clock, last, saved, signIn, written } = setUp();
  const kept = () => saved.at(-1)?.map(({ msg }) => msg.body);
  const texts = () => last().frames.flatMap(({ body }) => body ?? []);
  client.connect();
  signIn();
  for (const body of ['stored', 'lost', 'late']) client.send(message(body));
  client.send({ type: 'dm-read' });
  expect(written()).toEqual(['dm-send', 'dm-send', 'dm-send', 'dm-read']);
  client.sends.settle('stored');
  expect(kept()).toEqual(['lost', 'late']);

  last().drop();
  client.send(message('next'));
  client.send({ ...message('elsewhere'), toUserId: 'u2' });
  await clock.advance(1000);
  signIn();
  expect([texts(), client.send(message('newest'))]).toEqual([['elsewhere'], false]);
  client.sends.neverArrived('lost');
  expect(texts()).toEqual(['elsewhere', 'lost']);
  client.sends.fail('late', 'timeout');
  expect(texts()).toEqual(['elsewhere', 'lost', 'next', 'newest']);
  expect(saved.at(-1)?.find(({ msg }) => msg.body === 'late')?.failed).toBe('timeout');
});

test('repeatable frames are sent again after a reconnect until the server has answered a later ping', async () => {
  const { client, clock, last, saved, signIn, written } = setUp();
  const pong = () => last().deliver({ type: 'pong' });
  client.connect();
  signIn();
  client.send({ type: 'dm-react' });
  pong();
  client.send({ type: 'dm-delete' });
  client.send({ type: 'dm-read' });
  expect([client.outboxSize, saved.at(-1)?.map(({ msg }) => msg.type)]).toEqual([0, ['dm-delete']]);

  last().drop();
  await clock.advance(1000);
  signIn();
  expect(written()).toEqual(['dm-delete']);
  pong();
  expect(saved.at(-1)).toEqual([]);
});

test('a change made right after the sign-in survives a break, and is not repeated for ever if the server never answers pings', async () => {
  const { client, clock, last, written } = setUp();
  const signIn = () => {
    last().accept();
    client.send({ type: 'hello', sessionToken: 't' });
    client.markAuthenticated();
    client.flushOutbox();
  };
  client.restoreOutbox([]);
  client.connect();
  signIn();
  client.send({ type: 'dm-delete' });
  last().drop();
  await clock.advance(1000);
  signIn();
  expect(written()).toEqual(['dm-delete']);
  expect(client.holdsChanges).toBe(true);
  await clock.advance(15_000);
  client.send({ type: 'dm-pin' });
  expect(client.holdsChanges).toBe(false);
  last().drop();
  await clock.advance(1000);
  signIn();
  expect(written()).toEqual([]);
});

test('a change on which five connections broke is held back until one has lasted, and given up if that breaks with it', async () => {
  const { client, clock, last, signIn, written, told } = setUp();
  const signInUnheard = () => {
    last().accept();
    client.send({ type: 'hello', sessionToken: 't' });
    client.markAuthenticated();
    client.flushOutbox();
  };
  const breakFiveTimes = async (comeBack: () => void, expected: readonly string[]) => {
    for (let n = 1; n <= 5; n++) {
      expect(written()).toEqual(expected);
      last().drop();
      await clock.advance(20_000);
      comeBack();
    }
  };
  client.connect();
  signIn();
  for (const type of ['dm-react', 'block-user']) client.send({ type });
  // A server that is too busy to read hasn't failed on them.
  await breakFiveTimes(signInUnheard, ['dm-react', 'block-user']);
  await breakFiveTimes(signIn, ['dm-react', 'block-user']);
  // It fails on something else.
  await breakFiveTimes(signIn, []);
  client.send({ type: 'unblock-user' });
  expect([written(), told]).toEqual([[], ['waits']]);
  await clock.advance(15_000);
  expect(written()).toEqual(['dm-react', 'block-user', 'unblock-user']);
  for (let n = 1; n <= 2; n++) {
    last().drop();
    await clock.advance(1000);
    signIn();
    expect([written(), told]).toEqual([
      ['block-user', 'unblock-user'],
      ['waits', 'lost'],
    ]);
  }
});

test('a server that answers a ping only every ten seconds has all changes confirmed, too', async () => {
  const { client, clock, last, signIn, written } = setUp();
  client.connect();
  signIn();
  const socket = last();
  const { send } = socket;
  let answeredAt = clock.monotonic();
  socket.send = (text) => {
    send.call(socket, text);
    if (!text.includes('ping') || clock.monotonic() - answeredAt < 10_000) return;
    answeredAt = clock.monotonic();
    clock.setTimer(50, () => socket.deliver({ type: 'pong' }));
  };
  for (let n = 0; n < 10; n++) {
    client.send({ type: 'dm-delete', messageId: `${n}` });
    await clock.advance(1000);
  }
  await clock.advance(35_000);
  socket.drop();
  await clock.advance(1000);
  signIn();
  expect(written()).toEqual([]);
});

test('a frame that must not be repeated is reported as in doubt when the connection breaks, and never sent again', async () => {
  const { client, clock, last, signIn, told, written } = setUp();
  client.connect();
  signIn();
  client.send({ type: 'group-create' });
  last().deliver({ type: 'pong' });
  last().drop();
  expect(told).toEqual([]);
  client.send({ type: 'group-create' });
  await clock.advance(1000);
  signIn();
  last().drop();
  expect(told).toEqual(['waits', 'may be lost']);
  await clock.advance(1000);
  signIn();
  expect(written()).toEqual([]);
  // The server may not echo the nonces of group texts.
  client.send({ type: 'group-send' });
  last().drop();
  expect(told).toEqual(['waits', 'may be lost', 'may be lost']);
});

test('frames declared as `soon` wait ten seconds for the connection, and do not outlive the app', async () => {
  const { client, clock, signIn, written, dropped } = setUp();
  client.connect();
  client.send({ type: 'decide', at: 'once too early' });
  await clock.advance(9000);
  client.send({ type: 'decide', at: 'in time' });
  await clock.advance(1000);
  client.restoreOutbox([{ msg: { type: 'decide', at: 'before' }, queuedAt: clock.now() }]);
  signIn();
  expect(written()).toEqual(['decide']);
  expect(dropped.map(({ at }) => at)).toEqual(['once too early']);
});

test('of two answers to one question the last one counts, also when the first may be lost', async () => {
  const { client, clock, last, signIn, written } = setUp();
  const answer = (accept: boolean) => client.send({ type: 'friend-respond', userId: 'u1', accept });
  client.connect();
  signIn();
  answer(true);
  client.send({ type: 'friend-respond', userId: 'u2', accept: true });
  last().drop();
  answer(false);
  await clock.advance(1000);
  signIn();
  expect(written()).toEqual(['friend-respond', 'friend-respond']);
  expect(last().frames.flatMap(({ userId, accept }) => (userId === 'u1' ? [accept] : []))).toEqual([false]);
});

test('a change by the person that expires, or makes room for others, is reported as lost', () => {
  const { client, clock, told } = setUp();
  const old = (msg: Frame) => ({ msg, queuedAt: clock.now() - 864e5 });
  // A lost text shows as failed in its conversation, and nobody misses a read mark.
  client.restoreOutbox([old(message('a')), old({ type: 'dm-read' })]);
  expect(told).toEqual([]);
  client.restoreOutbox([old({ type: 'dm-react' }), old({ type: 'dm-pin' })]);
  expect(told).toEqual(['lost']);
  for (let n = 0; n < 50; n++) client.send({ type: 'friend-remove', userId: `${n}` });
  expect(told.filter((what) => what === 'lost')).toEqual(['lost']);
  client.send({ type: 'dm-react' });
  expect(told.slice(-2)).toEqual(['lost', 'waits']);
});

test('a change made while the connection is being probed is reported as waiting only when the probe fails', async () => {
  const { client, clock, last, signIn, told } = setUp();
  client.connect();
  signIn();
  for (const answers of [true, false]) {
    await clock.advance(5000);
    client.verifyLiveness();
    client.send({ type: 'dm-react' });
    await clock.advance(1000);
    if (answers) last().deliver({ type: 'pong' });
    expect(told).toEqual([]);
    await clock.advance(2000);
  }
  expect(told).toEqual(['waits']);
});

test('group texts leave the outbox once written if the server does not echo their nonces', () => {
  const { client, last, saved, signIn } = setUp();
  const entry = { msg: { type: 'group-send', groupId: 'g', clientNonce: 'n' }, queuedAt: 0 };
  client.connect();
  client.send(entry.msg);
  last().accept();
  client.markAuthenticated(false);
  client.restoreOutbox([]);
  client.flushOutbox();
  expect(saved.at(-1)).toEqual([]);
  client.restoreOutbox([{ ...entry, writtenAt: 1 }]);
  signIn();
  expect(saved.at(-1)).toEqual([]);
});

test('a frame too large to write is answered as the server would, after send has returned', async () => {
  const { client, received } = setUp();
  const body = 'x'.repeat(MAX_FRAME_BYTES);
  const frames = [
    { type: 'dm-send', toUserId: 'u1', clientNonce: 'n1', body },
    { type: 'dm-send', toUserId: 'u1', body },
    { type: 'dm-edit', messageId: 'm1', body },
    { type: 'group-edit', groupId: 'g1', messageId: 'm2', body },
    { type: 'channel-edit', channelId: 'c1', messageId: 'm3', body },
  ];
  expect(frames.map((frame) => client.send(frame))).toEqual(frames.map(() => false));
  expect([received, client.outboxSize]).toEqual([[], 0]);
  await Promise.resolve();
  const edit = { type: 'message-edit-rejected', reason: 'too-long' };
  expect(received).toEqual([
    { type: 'dm-rejected', clientNonce: 'n1', toUserId: 'u1', reason: 'too-long' },
    { ...edit, ref: '', messageId: 'm1' },
    { ...edit, ref: 'group:g1', messageId: 'm2' },
    { ...edit, ref: 'chan:c1', messageId: 'm3' },
  ]);
});

test('the wait between attempts doubles to half a minute until the server lets the client in', async () => {
  const { client, clock, sockets, last, signIn } = setUp();
  client.connect();
  for (const wait of [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    last().accept();
    last().drop();
    const attempts = sockets.length;
    await clock.advance(wait - 1);
    expect(sockets.length).toBe(attempts);
    await clock.advance(1);
    expect(sockets.length).toBe(attempts + 1);
  }
  signIn();
  last().drop();
  await clock.advance(1000);
  expect(last().readyState).toBe('connecting');
});

test('a server that lets the phone in and closes each connection at once is asked less and less often, until one lasts', async () => {
  const { client, clock, sockets, last, signIn } = setUp();
  client.connect();
  const breakAfter = async (lifeMs: number, code = 1013) => {
    signIn();
    await clock.advance(lifeMs);
    last().drop(code);
    const [lost, attempts] = [clock.now(), sockets.length];
    while (sockets.length === attempts) await clock.advance(100);
    return (clock.now() - lost) / 1000;
  };
  const waits = [];
  for (const life of [200, 200, 200, 200, 200, 200, 200, 200, 200, 5000, 200])
    waits.push(await breakAfter(life));
  expect(waits.map(Math.round)).toEqual([1, 1, 1, 2, 4, 8, 16, 30, 30, 1, 1]);
  for (let n = 0; n < 5; n++) expect(Math.round(await breakAfter(200, 1006))).toBe(1);

  for (let n = 0; n < 5; n++) await breakAfter(200);
  // An attempt that fails in between changes nothing.
  last().drop();
  await clock.advance(30_000);
  expect(Math.round(await breakAfter(200))).toBe(8);
  signIn();
  // Nothing answers, so the phone replaces the line itself.
  await clock.advance(45_000);
  expect(Math.round(await breakAfter(200))).toBe(1);
});

test('people who go on writing bring few attempts to a server that closes each connection at once', async () => {
  const { client, clock, sockets, last, signIn } = setUp();
  client.connect();
  for (let s = 0; s < 600; s += 2) {
    client.send(message(`${s}`));
    await clock.advance(1000);
    if (last().readyState === 'connecting') signIn();
    last().drop(1013);
    await clock.advance(1000);
  }
  expect(sockets.length).toBeLessThan(90);
});

test('a silent line is replaced after 45 seconds, or 90 after two failures, but only when the server has to answer', async () => {
  const { client, clock, sockets, last, signIn } = setUp();
  client.connect();
  await clock.advance(44_000);
  last().accept();
  client.send({ type: 'hello' });
  await clock.advance(300_000);
  expect(sockets.length).toBe(1);
  last().drop();
  await clock.advance(1000 + 45_000);
  last().accept();
  client.send({ type: 'hello', sessionToken: 't' });
  await clock.advance(89_999);
  expect(sockets.length).toBe(3);
  await clock.advance(1);
  expect(sockets.length).toBe(4);
  signIn();
  const onClose = vi.fn();
  client.onClose = onClose;
  await clock.advance(45_000);
  expect([sockets.length, client.isLive]).toEqual([5, false]);
  sockets[3]?.drop();
  expect(onClose).toHaveBeenCalledTimes(1);
});

test('a server that has refused this version of the app is not asked again', async () => {
  const { client, clock, sockets, last } = setUp();
  client.connect();
  last().accept();
  client.send({ type: 'hello', sessionToken: 't' });
  last().deliver({ type: 'auth-failed', reason: 'update-required' });
  for (let pings = 0; pings < 5; pings++) {
    last().deliver({ type: 'pong' });
    await clock.advance(15_000);
  }
  expect(sockets.length).toBe(1);
});

test('a probe holds ordinary frames back until the line has answered, and replaces one that does not', async () => {
  const { client, clock, sockets, last, signIn, written, received } = setUp();
  client.connect();
  signIn();
  await clock.advance(5000);
  client.verifyLiveness();
  const live = client.awaitLive(3000);
  expect([client.isLive, client.send(message('a')), client.send({ type: 'dm-typing' })]).toEqual([
    false,
    false,
    true,
  ]);
  // Called at any time, such as when the saved texts have been read.
  client.flushOutbox();
  client.onMessage = (frame) => received.push({ ...frame, type: `${frame.type} after ${written()}` });
  // This may have waited in the phone.
  last().deliver({ type: 'dm' });
  last().deliver({ type: 'pong' });
  last().deliver({ type: 'dm' });
  expect(received.map(({ type }) => type)).toEqual(['dm after dm-typing', 'dm after dm-typing,dm-send']);
  expect(await live).toBe(true);
  // The connection may die right after its answer, so a second probe must find that out.
  await clock.advance(100);
  client.verifyLiveness();
  const lost = client.awaitLive(3500);
  await clock.advance(3000);
  expect(sockets.length).toBe(2);
  await clock.advance(500);
  expect(await lost).toBe(false);
});

test('a server that never answers pings gets what the person writes after coming back, too', async () => {
  const { client, clock, sockets, last, written } = setUp();
  client.connect();
  last().accept();
  client.send({ type: 'hello', sessionToken: 't' });
  client.markAuthenticated();
  client.restoreOutbox([]);
  client.networkReturned();
  client.send(message('Hi'));
  await clock.advance(60_000);
  expect([written(), sockets.length]).toEqual([['dm-send'], 1]);
});

test('a slow line gets three times the time of its last answer for the next one', async () => {
  const { client, clock, sockets, last } = setUp();
  client.connect();
  last().accept();
  await clock.advance(5000);
  last().deliver({ type: 'pong' });
  client.networkReturned();
  await clock.advance(14_999);
  expect(sockets.length).toBe(1);
  await clock.advance(1);
  expect(sockets.length).toBe(2);
});

test('a line that becomes slow is replaced once, and then gets the time to sign in', async () => {
  const { client, clock, sockets, last, signIn } = setUp();
  client.connect();
  signIn();
  await clock.advance(5000);
  client.verifyLiveness();
  await clock.advance(3000 + 15_000);
  last().accept();
  client.send({ type: 'hello', sessionToken: 't' });
  const live = client.awaitLive(10_000);
  await clock.advance(5000);
  last().deliver({ type: 'pong' });
  client.markAuthenticated();
  expect(sockets.length).toBe(2);
  expect(await live).toBe(true);
});

test('a text that has to wait tries the line again soon, and makes later waits no longer', async () => {
  const { client, clock, sockets, last } = setUp();
  client.connect();
  for (const wait of [1000, 2000, 4000, 8000]) {
    last().drop();
    await clock.advance(wait);
  }
  last().drop();
  await clock.advance(10_000);
  client.send({ type: 'dm-read' });
  await clock.advance(1);
  expect(sockets.length).toBe(5);
  client.send(message('Hi'));
  await clock.advance(1);
  expect(sockets.length).toBe(6);
  last().drop();
  await clock.advance(7500);
  expect(sockets.length).toBe(7);
  await clock.advance(10_000);
  client.send(message('Still there?'));
  last().drop();
  await clock.advance(1);
  expect(sockets.length).toBe(8);
});

test('a text replaces an attempt that has hung for half a minute, but none that a slow line still needs', async () => {
  const { client, clock, sockets, last } = setUp();
  client.connect();
  for (const wait of [1000, 2000]) {
    last().drop();
    await clock.advance(wait);
  }
  const write = async () => {
    client.send(message('Hi'));
    await clock.advance(0);
    return sockets.length;
  };
  await clock.advance(29_999);
  expect(await write()).toBe(3);
  await clock.advance(1);
  expect(await write()).toBe(4);
  expect(await write()).toBe(4);
  client.close();
  await clock.advance(60_000);
  expect(await write()).toBe(4);
});

test('a network that returns is used at once, and whatever fails there is soon tried again', async () => {
  const { client, clock, sockets, last } = setUp();
  client.connect();
  for (const wait of [1000, 2000, 4000, 8000]) {
    last().drop();
    await clock.advance(wait);
  }
  // The browser closes sockets that were opened on another network.
  client.networkReturned();
  last().drop();
  await clock.advance(1000);
  expect(sockets.length).toBe(6);
  last().drop();
  client.networkReturned();
  expect(sockets.length).toBe(7);
  // A slow line needs its time, however often something is asked for meanwhile.
  await clock.advance(14_999);
  client.networkReturned();
  await clock.advance(1);
  void client.awaitLive(0);
  expect(sockets.length).toBe(7);
  client.networkReturned();
  await clock.advance(0);
  expect(sockets.length).toBe(8);
});

test('the log has the code and the reason with which the server closed a connection', async () => {
  const server = new WebSocketServer({ port: 0 });
  server.on('connection', (socket) => socket.close(1013, 'too busy'));
  const log = vi.spyOn(console, 'info').mockImplementation(() => {});
  const { port } = server.address() as AddressInfo;
  const client = new GatewayClient({
    url: `ws://127.0.0.1:${port}`,
    openSocket: openNodeSocket,
    clock: createFakeClock(),
    sentFrames: new SentFrames(),
  });
  client.connect();
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith('[gateway] close 1013 too busy'));
  client.close();
  server.close();
});

test('closing answers pending awaitLive calls, leaves the saved outbox alone and never reconnects', async () => {
  const { client, clock, sockets, last, saved } = setUp();
  client.connect();
  client.send(message('a'));
  const live = client.awaitLive(10_000);
  client.close();
  last().drop();
  expect(await live).toBe(false);
  expect([saved.length, client.outboxSize, clock.pending]).toEqual([1, 0, 0]);
  client.networkReturned();
  expect(sockets.length).toBe(1);
});

test('texts that are no frames and a failing handler leave the line as it is', () => {
  const { client, last, received } = setUp();
  client.connect();
  last().accept();
  for (const text of ['{', 'null', '7', '[]', '{"type":5}']) last().deliver(text);
  expect(received).toEqual([]);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  client.onMessage = () => {
    throw new Error('odd record');
  };
  last().deliver({ type: 'dm' });
  expect(takeFaults()).toEqual(['[gateway] handling a dm frame failed: Error']);
});
