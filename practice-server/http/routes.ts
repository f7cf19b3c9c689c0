import type { IncomingHttpHeaders } from 'node:http';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import type { Hub } from '../hub';

export interface HttpRequest {
  readonly method: string;
  readonly path: string;
  /** The parts of the path for which the route has a ":name". */
  readonly params: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  /** Arrives only as fast as it is read; `new Blob(await body.toArray())` takes all of it. */
  readonly body: Readable;
}

/** The server's address as the client knows it, also behind a proxy that speaks https for it. */
export const originOf = ({ host, 'x-forwarded-proto': scheme }: IncomingHttpHeaders): string =>
  `${scheme === 'https' ? 'https' : 'http'}://${host}`;

export interface Answer {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** Clients can request a range of a blob. */
  readonly body?: string | Blob | AsyncIterable<Uint8Array>;
  /** Called when the client disconnects before it has the whole answer. */
  readonly untaken?: () => void;
}

export type Route = (request: HttpRequest, hub: Hub) => Answer | Promise<Answer>;
/** Routes by method and path, such as "GET /files/:id". */
export type Routes = Readonly<Record<string, Route>>;

export const json = (body: unknown, status = 200): Answer => ({
  status,
  headers: { 'Content-Type': 'application/json' },
  body: JSON.stringify(body),
});

export const html = (body: string, status = 200): Answer => ({
  status,
  headers: { 'Content-Type': 'text/html; charset=utf-8' },
  body,
});

export const plain = (body: string, status = 200): Answer => ({
  status,
  headers: { 'Content-Type': 'text/plain' },
  body,
});

/** The request can't be read; it is answered with status 400. */
export class BadRequest extends Error {}

export function readSent<T>(read: () => T): T {
  try {
    return read();
  } catch {
    throw new BadRequest('malformed');
  }
}

type Fields = Readonly<Record<string, string | undefined>>;

/** A route that gets the text fields of a query, a form or a JSON body. */
export const withFields =
  (answer: (fields: Fields, hub: Hub, request: HttpRequest) => Answer | Promise<Answer>): Route =>
  async (request, hub) =>
    answer(await fieldsOf(request), hub, request);

const MAX_FIELDS_BYTES = 1 << 20;

async function fieldsOf({ method, query, headers, body }: HttpRequest): Promise<Fields> {
  if (method === 'GET') return Object.fromEntries(query);
  const sent = await text(limited(body));
  if (headers['content-type']?.startsWith('application/x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(sent));
  }
  const parsed: unknown = readSent(() => JSON.parse(sent || '{}'));
  return Object.fromEntries(
    Object.entries(parsed ?? {}).filter((field): field is [string, string] => typeof field[1] === 'string'),
  );
}

async function* limited(body: Readable): AsyncGenerator<Buffer> {
  let size = 0;
  // Keeps the connection open after a refusal, which the client would otherwise never receive.
  for await (const chunk of body.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > MAX_FIELDS_BYTES) throw new BadRequest('too large');
    yield chunk;
  }
}
