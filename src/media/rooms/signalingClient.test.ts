import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { takeFaults } from '../../platform/doubles/faults';
import { createFakeSockets, type FakeSocket } from '../../platform/doubles/socket';
import { SignalingClient } from './signalingClient';

beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
});

function setUp() {
  const clock = createFakeClock();
  const { open, sockets, last } = createFakeSockets();
  const client = new SignalingClient('ws://server', { clock, openSocket: open });
  const heard: string[] = [];
  client.onOpen = () => {
    heard.push('open');
    client.send({ type: 'join', room: 'r' });
  };
  client.onClose = () => heard.push('close');
  client.onMessage = ({ type }) => heard.push(type);
  return { clock, sockets, last, client, heard };
}

test('every new socket joins again, and what is sent in between is lost', async () => {
  const { clock, sockets, last, client, heard } = setUp();
  client.connect();
  client.send({ type: 'offer' });
  last().accept();
  last().drop();
  client.send({ type: 'offer' });
  await clock.advance(1499);
  expect(sockets).toHaveLength(1);
  await clock.advance(1);
  last().accept();
  client.send({ type: 'offer' });
  expect(sockets.map(({ frames }) => frames)).toEqual(Array(2).fill([{ type: 'join', room: 'r' }]));
  expect(heard).toEqual(['open', 'close', 'open']);
  last().deliver({ type: 'peers' });
  client.send({ type: 'offer' });
  expect(last().frames.map(({ type }) => type)).toEqual(['join', 'ping', 'offer']);

  for (const odd of ['{', 'null', '7', '{"type":5}']) last().deliver(odd);
  client.onMessage = () => {
    throw new Error('a fault of the user');
  };
  last().deliver({ type: 'offer' });
  expect(takeFaults()).toEqual(['[signaling] handling “offer” failed: Error']);
  client.close();
  await clock.advance(60_000);
  expect([heard.length, sockets.length, clock.pending]).toEqual([4, 2, 0]);
});

test('only a server that once answered is given up for its silence, whatever the phone’s clock says', async () => {
  const { clock, sockets, last, client, heard } = setUp();
  client.connect();
  last().accept();
  last().deliver({ type: 'peers' });
  await clock.advance(60_000);
  expect(sockets).toHaveLength(1);
  last().deliver({ type: 'pong' });
  clock.setNow(clock.now() + 3_600_000);
  await clock.advance(12_000);
  expect(sockets).toHaveLength(1);
  clock.setNow(0);
  await clock.advance(6000);
  expect(sockets).toHaveLength(2);
  expect(heard).toEqual(['open', 'peers', 'close']);

  // A new socket isn't replaced at once.
  client.networkReturned();
  last().accept();
  client.networkReturned();
  expect(sockets).toHaveLength(2);
  client.onClose = () => client.close();
  await clock.advance(18_000);
  expect([sockets.length, clock.pending]).toEqual([2, 0]);
});

test('a line that dies before the very first answer to a join is replaced', async () => {
  const { clock, sockets, last, client } = setUp();
  client.connect();
  last().accept();
  await clock.advance(18_000);
  expect(sockets).toHaveLength(2);
  last().accept();
  expect(last().frames[0]).toEqual({ type: 'join', room: 'r' });
  // A server that goes on answering pings may have lost the join.
  for (let pings = 0; pings < 3; pings++) {
    last().deliver({ type: 'pong' });
    await clock.advance(6000);
  }
  expect(sockets).toHaveLength(3);
  client.close();
});

test('after a change of network only a socket that no longer answers is replaced, and one that never opens is, too', async () => {
  const { clock, sockets, last, client } = setUp();
  client.connect();
  last().accept();
  last().deliver({ type: 'peers' });
  last().deliver({ type: 'pong' });
  for (const answers of [true, false]) {
    await clock.advance(1000);
    client.networkReturned();
    await clock.advance(1000);
    if (answers) last().deliver({ type: 'pong' });
    await clock.advance(1500);
    expect(sockets).toHaveLength(1);
    await clock.advance(500);
  }
  expect(sockets).toHaveLength(2);
  await clock.advance(14_999);
  client.networkReturned();
  expect(sockets).toHaveLength(2);
  await clock.advance(1);
  client.networkReturned();
  await clock.advance(44_999);
  expect(sockets).toHaveLength(3);
  await clock.advance(1);
  expect(sockets).toHaveLength(4);
  client.close();
  expect(clock.pending).toBe(0);
});

test('a slow line that has just answered the join isn’t given up when the network changes', async () => {
  const { clock, sockets, last, client } = setUp();
  const answerIn5s = (socket: FakeSocket) => {
    socket.send = (text) =>
      void clock.setTimer(5000, () => socket.deliver({ type: text.includes('join') ? 'peers' : 'pong' }));
  };
  client.connect();
  answerIn5s(last());
  await clock.advance(20_000);
  last().accept();
  await clock.advance(5100);
  client.networkReturned();
  await clock.advance(30_000);
  expect(sockets).toHaveLength(1);
  client.close();
});

test('flushing waits until everything has left, but not for ever', async () => {
  const { clock, last, client } = setUp();
  await client.flush();
  client.connect();
  last().accept();
  last().bufferedAmount = 10;
  let flushed = 0;
  void client.flush().then(() => flushed++);
  await clock.advance(100);
  expect(flushed).toBe(0);
  last().bufferedAmount = 0;
  await clock.advance(20);
  expect(flushed).toBe(1);
  last().bufferedAmount = 10;
  void client.flush(500).then(() => flushed++);
  await clock.advance(500);
  expect(flushed).toBe(2);
});
