import { expect, test, vi } from 'vitest';
import type { Clock } from '../../platform/clock';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import { pick, seededDice } from '../../platform/doubles/dice';
import { FakeSocket } from '../../platform/doubles/socket';
import { GatewayClient } from './client';
import { SentFrames } from './sentFrames';

/** A page that stands still at times. Its timers wait until it wakes, and come before what arrived meanwhile. */
function createPage(clock: FakeClock) {
  let isAsleep = false;
  const due = new Set<() => void>();
  const arrived: (() => void)[] = [];
  const holding =
    (start: Clock['setTimer']): Clock['setTimer'] =>
    (ms, fn) => {
      const cancel = start(ms, () => (isAsleep ? due.add(fn) : fn()));
      return () => {
        cancel();
        due.delete(fn);
      };
    };
  return {
    clock: { ...clock, setTimer: holding(clock.setTimer), setTicker: holding(clock.setTicker) },
    hear: (step: () => void) => void (isAsleep ? arrived.push(step) : step()),
    sleep() {
      isAsleep = true;
    },
    wake(onWake: () => void, isToldFirst: boolean) {
      isAsleep = false;
      if (isToldFirst) onWake();
      for (const fn of due) if (due.delete(fn)) fn();
      if (!isToldFirst) onWake();
      for (const step of arrived.splice(0)) step();
    },
  };
}

/** When a phone sends again what nobody has confirmed. */
const SENT_AGAIN_S = [0, 1, 3, 7, 15, 31, 63];

/** A mobile line to a server. */
function createLine(clock: FakeClock, hear: (step: () => void) => void) {
  const sockets: FakeSocket[] = [];
  /** Nothing comes through these any more, although they look open. */
  const silent = new Set<FakeSocket>();
  const signedIn = new Set<FakeSocket>();
  const inUse = () =>
    sockets.filter(({ readyState }) => readyState === 'connecting' || readyState === 'open');
  const line = {
    state: 'works' as 'works' | 'refuses' | 'swallows',
    /** The server answers pings, but loses all else. */
    isDeaf: false,
    /** It answers no pings before the sign-in. */
    isShy: false,
    signInMs: 0,
    roundTripMs: 50,
    sockets,
    inUse,
    mostAtOnce: 0,
    /** Whether the phone is truly connected. */
    get carries() {
      return inUse().some((socket) => signedIn.has(socket) && !silent.has(socket));
    },
    breakAll() {
      for (const socket of inUse()) hear(() => socket.drop());
    },
    silenceAll() {
      for (const socket of inUse()) if (socket.readyState === 'open') silent.add(socket);
    },
    tellNews() {
      if (line.carries) for (const socket of inUse()) hear(() => socket.deliver({ type: 'news' }));
    },
    openSocket(url: string) {
      const socket = new FakeSocket(url);
      const works = () => inUse().includes(socket) && !silent.has(socket);
      const answer = (ms: number, step: () => void) =>
        clock.setTimer(ms, () => works() && hear(() => inUse().includes(socket) && step()));
      const carry = (step: () => void) => {
        let isThere = false;
        for (const s of SENT_AGAIN_S)
          clock.setTimer(s * 1000, () => {
            if (isThere || !works() || line.state === 'swallows') return;
            isThere = true;
            step();
          });
      };
      socket.send = (text) => {
        FakeSocket.prototype.send.call(socket, text);
        const isPing = text.includes('ping');
        carry(() => {
          if (isPing ? line.isShy && !signedIn.has(socket) : line.isDeaf) return;
          if (!isPing) signedIn.add(socket);
          const ms = line.roundTripMs + (isPing ? 0 : line.signInMs);
          answer(ms, () => socket.deliver({ type: isPing ? 'pong' : 'auth-ok' }));
        });
      };
      carry(() => {
        if (line.state === 'refuses') answer(20, () => socket.drop());
        else answer(4 * line.roundTripMs, () => socket.accept());
      });
      sockets.push(socket);
      line.mostAtOnce = Math.max(line.mostAtOnce, inUse().length);
      return socket;
    },
  };
  return line;
}

function createPhone(clock = createFakeClock()) {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const page = createPage(clock);
  const line = createLine(clock, page.hear);
  const client = new GatewayClient({
    url: 'ws://server',
    openSocket: line.openSocket,
    clock: page.clock,
    sentFrames: new SentFrames(),
  });
  // The app first reads what it has stored, so the first ping goes out before the hello.
  client.onOpen = () => clock.post(() => client.send({ type: 'hello', sessionToken: 't' }));
  client.onMessage = ({ type }) => {
    if (type === 'auth-ok') client.markAuthenticated();
  };
  client.connect();
  return { clock, page, line, client };
}

test('whatever happens to the line, the phone is soon connected again, says so only then, and stays on a line that is good', async () => {
  for (let seed = 1; seed <= 100; seed++) {
    const roll = seededDice(seed);
    const { clock, page, line, client } = createPhone();
    line.isShy = roll(2) === 0;
    const broken: string[] = [];
    const promise = (what: string, isKept: boolean) => isKept || broken.push(what);
    const comeBack = () => client.networkReturned();
    const ask = () => void client.awaitLive(5000);
    const sleep = async (meanwhile = () => {}) => {
      page.sleep();
      await clock.advance(roll(90_000));
      line.tellNews();
      meanwhile();
      await clock.advance(roll(90_000));
      page.wake(comeBack, roll(2) === 0);
      promise('is connected when it says so', line.carries || !client.isLive);
    };
    const troubles = [
      () => (line.state = pick(roll, ['works', 'refuses', 'swallows'])),
      () => (line.roundTripMs = pick(roll, [50, 1500, 5000])),
      () => (line.isDeaf = true),
      line.breakAll,
      line.silenceAll,
      () => sleep(pick(roll, [line.breakAll, line.silenceAll])),
      comeBack,
      ask,
    ];
    for (let round = 1; round <= 5; round++) {
      for (let left = roll(5); left > 0; left--) {
        await pick(roll, troubles)();
        await clock.advance(pick(roll, [500, 5000, 60_000]));
      }
      const { isDeaf } = line;
      Object.assign(line, { state: 'works', isDeaf: false, roundTripMs: pick(roll, [50, 1500, 5000]) });
      const isBack = roll(2) === 0;
      if (isBack) await pick(roll, [comeBack, () => sleep(line.silenceAll)])();
      await clock.advance((isBack && !isDeaf ? 20_000 : 100_000) + 12 * line.roundTripMs);
      promise('is soon connected', line.carries && client.isLive);

      const attempts = line.sockets.length;
      for (let left = 5; left > 0; left--) {
        await clock.advance(20_000 + roll(20_000));
        await pick(roll, [comeBack, ask, sleep, line.tellNews])();
      }
      promise('stays', line.sockets.length === attempts);
    }

    client.close();
    await clock.advance(70_000);
    promise('ends', line.inUse().length + clock.pending === 0);
    expect({ seed, broken, mostAtOnce: line.mostAtOnce }).toEqual({ seed, broken: [], mostAtOnce: 1 });
  }
});

test.each(['refuses', 'swallows'] as const)(
  'few attempts reach a server that %s them, however often something asks',
  async (state) => {
    const { clock, line, client } = createPhone();
    line.state = state;
    for (let s = 0; s < 600; s += 4) {
      void client.awaitLive(5000);
      await clock.advance(4000);
    }
    expect(line.sockets.length).toBeLessThan(state === 'refuses' ? 90 : 25);
  },
);

test('a line that takes 20 seconds for each answer connects, too, and stays when the person comes back', async () => {
  const { clock, line, client } = createPhone();
  line.roundTripMs = 20_000;
  await clock.advance(240_000);
  expect([client.isLive, line.sockets.length]).toEqual([true, 3]);
  client.networkReturned();
  await clock.advance(60_000);
  expect([client.isLive, line.sockets.length]).toEqual([true, 3]);
});

test('a server that takes a minute for a sign-in lets the phone in', async () => {
  const { clock, line, client } = createPhone();
  line.signInMs = 60_000;
  await clock.advance(155_000);
  expect([client.isLive, line.sockets.length]).toEqual([true, 3]);
});

test('a server that answers no pings before the sign-in keeps its connection when the person comes back', async () => {
  const { clock, line, client } = createPhone();
  line.isShy = true;
  await clock.advance(20_000);
  client.networkReturned();
  await clock.advance(2000);
  expect([client.isLive, line.sockets.length]).toEqual([true, 1]);
});

test('who presses something right after a failed attempt doesn’t wait for the next one', async () => {
  const { clock, line, client } = createPhone();
  line.state = 'refuses';
  line.breakAll();
  await clock.advance(200_000);
  const attempts = line.sockets.length;
  while (line.sockets.length === attempts) await clock.advance(100);
  await clock.advance(1000);
  line.state = 'works';
  const live = client.awaitLive(10_000);
  await clock.advance(10_000);
  expect(await live).toBe(true);
});

test('after a restart of the server, phones come back one after another', async () => {
  const clock = createFakeClock();
  const phones = Array.from({ length: 200 }, () => createPhone(clock));
  const attempts = () => phones.reduce((sum, { line }) => sum + line.sockets.length, 0);
  await clock.advance(1000);
  for (const { line } of phones) {
    line.state = 'refuses';
    line.breakAll();
  }
  await clock.advance(10_000);
  for (const { line } of phones) line.state = 'works';
  let mostAtOnce = 0;
  for (let step = 0; step < 100; step++) {
    const before = attempts();
    await clock.advance(100);
    mostAtOnce = Math.max(mostAtOnce, attempts() - before);
  }
  expect(phones.filter(({ client }) => client.isLive)).toHaveLength(200);
  expect(mostAtOnce).toBeLessThan(50);
});
