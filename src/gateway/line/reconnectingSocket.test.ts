import { expect, test, vi } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import { pick, seededDice } from '../../platform/doubles/dice';
import { FakeSocket } from '../../platform/doubles/socket';
import { ReconnectingSocket } from './reconnectingSocket';

/** A mobile line to a server that answers every frame. Each new socket fares as the line is when it is opened. */
function createLine(clock: FakeClock) {
  const sockets: FakeSocket[] = [];
  const silent = new Set<FakeSocket>();
  const inUse = () =>
    sockets.filter(({ readyState }) => readyState === 'connecting' || readyState === 'open');
  const line = {
    state: 'works' as 'works' | 'refuses' | 'swallows',
    roundTripMs: 50,
    sockets,
    inUse,
    mostAtOnce: 0,
    lastAnswerAt: 0,
    breakAll() {
      for (const socket of inUse()) socket.drop();
    },
    /** Nothing comes through the sockets any more, although they look open. */
    silenceAll() {
      for (const socket of inUse()) silent.add(socket);
    },
    openSocket(url: string) {
      const socket = new FakeSocket(url);
      const later = (ms: number, step: () => void) =>
        clock.setTimer(ms, () => {
          if (inUse().includes(socket) && !silent.has(socket)) step();
        });
      socket.send = (text) => {
        FakeSocket.prototype.send.call(socket, text);
        if (line.state === 'swallows') silent.add(socket);
        later(line.roundTripMs, () => {
          line.lastAnswerAt = clock.monotonic();
          socket.deliver({ type: 'pong' });
        });
      };
      if (line.state === 'refuses') later(20, () => socket.drop());
      if (line.state === 'works') later(3 * line.roundTripMs, () => socket.accept());
      sockets.push(socket);
      line.mostAtOnce = Math.max(line.mostAtOnce, inUse().length);
      return socket;
    },
  };
  return line;
}

test('whatever happens to the line, there is one socket at a time, few attempts, and soon a connection that works', async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  for (let seed = 1; seed <= 100; seed++) {
    const roll = seededDice(seed);
    const clock = createFakeClock();
    const line = createLine(clock);
    const socket = new ReconnectingSocket({
      name: 'test',
      url: 'ws://server',
      openSocket: line.openSocket,
      clock,
      pingIntervalMs: 15_000,
      firstRetryMs: 1000,
      longestRetryMs: 30_000,
      mustAnswer: () => true,
    });
    socket.onOpen = () => socket.ping();
    socket.connect();
    const steps = [
      () => {
        line.state = pick(roll, ['works', 'works', 'refuses', 'swallows']);
        line.roundTripMs = pick(roll, [50, 1500, 5000]);
      },
      line.breakAll,
      line.silenceAll,
      () => socket.verify(),
      () => socket.networkReturned(),
    ];
    for (let left = 40; left > 0; left--) {
      pick(roll, steps)();
      await clock.advance(roll(4) === 0 ? roll(60_000) : roll(5000));
    }

    const isWorking = async () => {
      Object.assign(line, { state: 'works', roundTripMs: 300 });
      await clock.advance(70_000);
      return socket.isOpen && clock.monotonic() - line.lastAnswerAt < 20_000;
    };
    const isWorkingSoon = await isWorking();
    line.state = 'refuses';
    line.breakAll();
    const before = line.sockets.length;
    await clock.advance(600_000);
    const isStorm = line.sockets.length - before > 30;
    const facts = { seed, isWorkingSoon, isStorm, isWorkingAgain: await isWorking(), most: line.mostAtOnce };
    expect(facts).toEqual({ seed, isWorkingSoon: true, isStorm: false, isWorkingAgain: true, most: 1 });

    socket.close();
    await clock.advance(60_000);
    expect([line.inUse(), clock.pending]).toEqual([[], 0]);
  }
});
