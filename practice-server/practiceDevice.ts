import { vi } from 'vitest';
import { WebSocket } from 'ws';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Concern } from './concern';
import { findByEmail } from './people/accounts';
import { PRACTICE_PASSWORD, seed } from './seed';
import { type PracticeServer, startPracticeServer } from './server';
import { createWorld } from './world';

/** The timeout leaves room for what the server does only once a second. */
const OFTEN = { interval: 5, timeout: 3000 };
type Fields = Readonly<Record<string, unknown>>;

interface PracticeOptions {
  readonly concerns?: readonly Concern[];
  /** The first time on the server's clock, for tests that depend on the date; by default the real time. */
  readonly startsAt?: number;
}

/** A server with the seeded world, a clock that a test can move, and devices that wait for frames. */
export async function startPractice({ concerns, startsAt = Date.now() }: PracticeOptions = {}) {
  let ahead = startsAt - Date.now();
  const world = createWorld(() => Date.now() + ahead);
  seed(world);
  const server = await startPracticeServer({ world, concerns });
  const sockets: WebSocket[] = [];
  const userId = (name: string): string => findByEmail(world, `${name}@example.org`)!.id;

  /** Opens a socket that hasn't sent any frame yet. */
  async function connect() {
    const socket = new WebSocket(server.url);
    sockets.push(socket);
    const frames: Frame[] = [];
    socket.on('message', (data) => frames.push(JSON.parse(String(data))));
    await new Promise((open) => socket.once('open', open));
    const closed = new Promise((done) => socket.once('close', done));
    const send = (type: string, fields: Fields = {}) => socket.send(JSON.stringify({ type, ...fields }));
    /** Waits for the next frame of a type that fits; the frames before it are dropped. */
    // biome-ignore lint/suspicious/noExplicitAny: a test says by its expectation what a frame holds
    const next = (type: string, fits: (frame: any) => boolean = () => true): Promise<any> =>
      vi.waitFor(() => {
        const at = frames.findIndex((f) => f.type === type && fits(f));
        if (at < 0) throw new Error(`no ${type} yet`);
        return frames.splice(0, at + 1).at(-1);
      }, OFTEN);
    /** Returns all frames that the server has sent up to now. */
    const settle = async () => {
      send('ping');
      return vi.waitFor(() => {
        const at = frames.findIndex((f) => f.type === 'pong');
        if (at < 0) throw new Error('no pong yet');
        return frames.splice(0, at + 1);
      }, OFTEN);
    };
    return { send, next, settle, closed, close: () => socket.close(), breakLine: () => socket.terminate() };
  }

  async function join(name: string) {
    const { token = '' } = await post(server, '/auth/login', {
      email: `${name}@example.org`,
      password: PRACTICE_PASSWORD,
    });
    const device = await connect();
    device.send('hello', { sessionToken: token, platform: 'android' });
    const { features, sessionId, secretNonce } = await device.next('auth-ok');
    return { id: userId(name), features, sessionId, secretNonce, ...device };
  }

  return {
    server,
    world,
    connect,
    join,
    userId,
    pass: (ms: number) => {
      ahead += ms;
    },
    end: async () => {
      for (const socket of sockets) socket.close();
      await server.close();
    },
  };
}

export type Practice = Awaited<ReturnType<typeof startPractice>>;

export async function post(server: PracticeServer, path: string, body: object) {
  const answer = await fetch(`http://127.0.0.1:${server.port}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });
  return { status: answer.status, ...((await answer.json()) as { token?: string; error?: string }) };
}
