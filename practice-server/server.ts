import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { WebSocketServer } from 'ws';
import type { Concern } from './concern';
import { concerns as allConcerns } from './concerns';
import { createHttpHandler } from './http/handler';
import { originOf } from './http/routes';
import { Hub } from './hub';
import type { Mischief } from './mischief';
import { type Mail, Mailbox } from './people/mailbox';
import { serveSocket } from './sockets';
import { createWorld, type World } from './world';

const TICK_MS = 1000;

export interface PracticeServer {
  readonly port: number;
  /** The address a client is given. */
  readonly url: string;
  readonly world: World;
  readonly hub: Hub;
  readonly mischief: Mischief;
  readonly mailbox: Mailbox;
  /** Cuts every connection; clients can reconnect at once. */
  dropSockets(): void;
  close(): Promise<void>;
}

export interface PracticeServerOptions {
  readonly port?: number;
  readonly host?: string;
  /** The data of an earlier server, to go on with after a restart. */
  readonly world?: World;
  /** The folder of the built app. */
  readonly pagesDir?: string;
  readonly onMail?: (mail: Mail) => void;
  /** The features of the server, by default all; a test may add its own. */
  readonly concerns?: readonly Concern[];
}

export async function startPracticeServer(options: PracticeServerOptions = {}): Promise<PracticeServer> {
  const { port = 0, host = '127.0.0.1', world = createWorld(), pagesDir, onMail } = options;
  const { concerns = allConcerns } = options;
  const hub = new Hub(world, concerns, new Mailbox(onMail));
  const http = createServer(createHttpHandler(hub, pagesDir));
  // Node would end a request after five minutes, and a large file on a slow line takes longer.
  http.requestTimeout = 0;
  const sockets = new WebSocketServer({ server: http, maxPayload: 1 << 20 });
  sockets.on('connection', (socket, { headers }) => serveSocket(socket, hub, originOf(headers)));
  await new Promise<void>((done, fail) => {
    // The socket server repeats the errors of `http`; without a listener they would be thrown.
    sockets.once('error', fail);
    http.listen(port, host, done);
  });
  let ticked = world.now();
  const ticker = setInterval(() => {
    const since = ticked;
    ticked = world.now();
    for (const concern of concerns) concern.tick?.(hub, since, ticked);
  }, TICK_MS);
  const bound = (http.address() as AddressInfo).port;
  const dropSockets = () => {
    for (const socket of sockets.clients) socket.terminate();
  };
  return {
    port: bound,
    url: `ws://127.0.0.1:${bound}`,
    world,
    hub,
    mischief: hub.mischief,
    mailbox: hub.mailbox,
    dropSockets,
    close: () =>
      new Promise((done) => {
        clearInterval(ticker);
        dropSockets();
        sockets.close();
        http.close(() => done());
        http.closeAllConnections();
      }),
  };
}
