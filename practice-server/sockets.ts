import type { WebSocket } from 'ws';
import type { Frame } from '../src/vocabulary/chat/outbox';
import { gateway } from './gateway';
import type { Hub } from './hub';
import { newId } from './ids';

/** Stands for the server's own address in frames: each client gets the address by which it has connected. */
const OWN_ORIGIN = `own-${newId()}:`;

/** An address on this server, for a frame. */
export const ownAddress = (path: string): string => OWN_ORIGIN + path;

/** A connection, as the code that serves it sees it. */
export interface Line {
  send(frame: Frame): void;
  close(code?: number, reason?: string): void;
}

/** Serves one connection, beginning with its first frame. */
export type SocketKind = (
  line: Line,
  hub: Hub,
) => {
  receive(frame: Frame): void;
  /** `isLost`: the connection broke without being closed. */
  closed?(isLost: boolean): void;
};

/** The WebSocket close code of a connection that broke without being closed. */
const BROKEN = 1006;

const PING_INTERVAL_MS = 30_000;

/** Ends a socket whose other end no longer answers: a phone that loses its network can't close the old one. */
function endWhenDead(socket: WebSocket): void {
  let answers = true;
  const pings = setInterval(() => {
    if (!answers) return socket.terminate();
    answers = false;
    socket.ping();
  }, PING_INTERVAL_MS);
  socket.on('pong', () => {
    answers = true;
  });
  socket.on('close', () => clearInterval(pings));
}

/** Finds out from the first frame who serves a new socket; by default it is the gateway. */
export function serveSocket(socket: WebSocket, hub: Hub, origin: string): void {
  const { mischief } = hub;
  let server: ReturnType<SocketKind> | undefined;

  const line: Line = {
    send(frame) {
      if (mischief.swallows(frame.type)) return;
      const write = () =>
        socket.readyState === socket.OPEN &&
        socket.send(String(JSON.stringify(frame)).replaceAll(OWN_ORIGIN, origin));
      const delay = mischief.delayOf(frame.type);
      if (delay) setTimeout(write, delay);
      else write();
    },
    close: (code, reason) => socket.close(code, reason),
  };

  socket.on('message', (data) => {
    const frame = readFrame(String(data));
    if (!frame || mischief.ignores(frame.type)) return;
    try {
      server ??= kindFor(frame.type, hub)(line, hub);
      const answer = mischief.answerTo(frame);
      if (answer) line.send(answer);
      else server.receive(frame);
    } catch (error) {
      console.error(`A frame of type ${frame.type} failed:`, error);
    }
  });
  endWhenDead(socket);
  // A frame that breaks the protocol closes its socket, and nothing else.
  socket.on('error', () => socket.terminate());
  socket.on('close', (code) => server?.closed?.(code === BROKEN));
}

function kindFor(type: string, { concerns }: Hub): SocketKind {
  const claim = concerns.find(({ sockets }) => sockets && Object.hasOwn(sockets, type));
  return claim?.sockets?.[type] ?? gateway;
}

function readFrame(data: string): Frame | null {
  try {
    const value: unknown = JSON.parse(data);
    return value && typeof value === 'object' && typeof (value as Frame).type === 'string'
      ? (value as Frame)
      : null;
  } catch {
    return null;
  }
}
