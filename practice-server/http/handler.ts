import type { IncomingMessage, ServerResponse } from 'node:http';
import { finished, Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as pass } from 'node:timers/promises';
import type { Hub } from '../hub';
import { appPages } from './appPages';
import { isFromHere, readerOf } from './origins';
import { inRange } from './ranges';
import { type Answer, BadRequest, plain, readSent } from './routes';

const decode = (value: string): string => readSent(() => decodeURIComponent(value));

/** Matches "GET /files/a%20b" by the key "GET /files/:id", and finds the id. */
const patternOf = (key: string): RegExp =>
  new RegExp(`^${key.replaceAll('.', '\\.').replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`);

const preflight = ({ headers }: IncomingMessage): Answer => ({
  status: 204,
  headers: {
    'Access-Control-Allow-Methods': headers['access-control-request-method'] ?? '*',
    'Access-Control-Allow-Headers': headers['access-control-request-headers'] ?? '*',
  },
});

async function send(
  answer: Answer,
  response: ServerResponse,
  reader: string | undefined,
  carry = (content: Readable) => content,
): Promise<void> {
  const { status, headers, body } = answer;
  const told = new Headers(headers);
  if (reader) told.set('Access-Control-Allow-Origin', reader);
  told.set('Access-Control-Expose-Headers', '*');
  told.append('Vary', 'Origin');
  told.set('X-Content-Type-Options', 'nosniff');
  // Otherwise another page could show the app in a frame and misuse the person's taps. Only a header can forbid that.
  told.set('Content-Security-Policy', "frame-ancestors 'none'");
  // And a page that has opened the app could later put a false sign-in form in its place.
  told.set('Cross-Origin-Opener-Policy', 'same-origin');
  if (body instanceof Blob) {
    told.set('Content-Length', String(body.size));
    if (body.type && !told.has('Content-Type')) told.set('Content-Type', body.type);
  }
  response.setHeaders(told).writeHead(status);
  if (body === undefined || typeof body === 'string') response.end(body);
  else await pipeline(carry(Readable.from(body instanceof Blob ? chunksOf(body) : body)), response);
}

/** The DOM's types, which also apply here, don't know that a stream can be iterated. */
const chunksOf = (blob: Blob) => blob.stream() as unknown as AsyncIterable<Uint8Array>;

/** Answers requests by the concerns' routes, and all others with the built app. */
export function createHttpHandler(hub: Hub, pagesDir: string | undefined) {
  const { concerns, mischief } = hub;
  const pages = appPages(pagesDir);
  const routes = concerns
    .flatMap((concern) => Object.entries(concern.routes ?? {}))
    // Routes with fewer parameters first: "/files/list" has to come before "/files/:id".
    .sort(([a], [b]) => a.split(':').length - b.split(':').length)
    .map(([key, route]) => ({ key, route, pattern: patternOf(key) }));

  function routeFor(asked: string) {
    for (const { pattern, ...found } of routes) {
      const match = pattern.exec(asked);
      if (!match) continue;
      const params = Object.entries(match.groups ?? {}).map(([name, value]) => [name, decode(value)]);
      return { ...found, params: Object.fromEntries(params) };
    }
    return { key: asked, route: pages, params: {} };
  }

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url = '', headers, socket } = incoming;
    // HEAD is answered like GET; Node leaves out the body.
    const method = incoming.method === 'HEAD' ? 'GET' : (incoming.method ?? '');
    const reader = readerOf(headers);
    if (method === 'OPTIONS') return send(preflight(incoming), response, reader);
    const [path = '', search = ''] = url.split(/\?(.*)/s);
    // /practice shows everybody's mails and lets one sign in as anybody.
    if (/^\/practice(\/|$)/.test(path) && !isFromHere(socket.remoteAddress, headers)) {
      return send(plain('This page opens only on the machine that runs the server.', 403), response, reader);
    }
    const { key, route, params } = routeFor(`${method} ${path}`);
    if (mischief.ignores(key)) return;
    const request = {
      method,
      path: decode(path),
      params,
      query: new URLSearchParams(search),
      headers,
      body: mischief.carry(key, incoming, socket),
    };
    const answer = mischief.replyTo(key, request) ?? (await route(request, hub));
    finished(response, (broken) => broken && answer.untaken?.());
    const delay = mischief.delayOf(key);
    if (delay) await pass(delay);
    if (mischief.swallows(key)) socket.destroy();
    else {
      const given = mischief.ignoresRanges ? answer : inRange(answer, request);
      await send(given, response, reader, (content) => mischief.carry(key, content, socket));
    }
  }

  return async (incoming: IncomingMessage, response: ServerResponse): Promise<void> => {
    try {
      await serve(incoming, response);
    } catch (error) {
      // The client is gone, or the response has begun and can only be cut off.
      if (response.headersSent || response.destroyed) return void response.destroy();
      if (!(error instanceof BadRequest)) console.error(`${incoming.method} ${incoming.url} failed:`, error);
      const refusal = error instanceof BadRequest ? plain('Bad request', 400) : plain('Failed', 500);
      await send(refusal, response, readerOf(incoming.headers));
    }
  };
}
