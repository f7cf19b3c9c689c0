import type { HttpTransfers, TransferOptions } from '../network/http';
import type { FakeClock } from './clock';

interface TransferRequest {
  readonly method: 'GET' | 'PUT';
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

/** What goes wrong with one request. */
export interface TransferFault {
  /** The answer, in place of a good one. */
  readonly status?: number;
  /** The line breaks once so many bytes are through. */
  readonly breaksAt?: number;
  /** After so many bytes nothing more comes, and no error either. */
  readonly stallsAt?: number;
  /** The whole file comes, whatever range was asked for. */
  readonly ignoresRange?: boolean;
}

export interface FakeTransfers extends HttpTransfers {
  /** What lies on the server, by address. */
  readonly objects: Map<string, Uint8Array<ArrayBuffer>>;
  readonly requests: TransferRequest[];
  /** Asked at the start of every exchange. */
  fault: (request: TransferRequest) => TransferFault | undefined;
  /** Advances the clock whenever no transfer moves, until the work is over. */
  until<T>(clock: FakeClock, work: Promise<T>): Promise<T>;
}

const PIECE_BYTES = 65_536;

const untilAborted = (signal?: AbortSignal) =>
  new Promise<never>((_resolve, reject) => {
    if (signal?.aborted) reject(signal.reason);
    signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
  });

/** A server that keeps files in memory, and a line to it that fails as a test wants it. */
export function createFakeTransfers(): FakeTransfers {
  const objects = new Map<string, Uint8Array<ArrayBuffer>>();
  const requests: TransferRequest[] = [];
  let moving = 0;

  /** Gives the pieces that get through. */
  async function* carry(bytes: Uint8Array<ArrayBuffer>, fault: TransferFault, signal?: AbortSignal) {
    const { breaksAt = Number.POSITIVE_INFINITY, stallsAt = Number.POSITIVE_INFINITY } = fault;
    const end = Math.min(bytes.length, breaksAt, stallsAt);
    moving++;
    try {
      for (let at = 0; at < end; at += PIECE_BYTES) {
        signal?.throwIfAborted();
        yield bytes.slice(at, Math.min(at + PIECE_BYTES, end));
      }
    } finally {
      moving--;
    }
    if (stallsAt <= bytes.length) await untilAborted(signal);
    if (breaksAt <= bytes.length) throw new TypeError('The line broke');
    signal?.throwIfAborted();
  }

  const begin = (method: 'GET' | 'PUT', url: string, { headers = {}, signal }: TransferOptions) => {
    signal?.throwIfAborted();
    const request = { method, url, headers };
    requests.push(request);
    return fake.fault(request) ?? {};
  };

  const fake: FakeTransfers = {
    objects,
    requests,
    fault: () => undefined,
    async until(clock, work) {
      let over = false;
      const end = () => {
        over = true;
      };
      work.then(end, end);
      while (!over) await clock.advance(moving > 0 ? 0 : 500);
      return work;
    },
    async uploadBlob(url, body, options = {}) {
      const fault = begin('PUT', url, options);
      const bytes = new Uint8Array(await body.arrayBuffer());
      let sent = 0;
      for await (const piece of carry(bytes, fault, options.signal)) {
        sent += piece.length;
        options.onProgress?.(sent, bytes.length);
      }
      if (fault.status !== undefined) return fault.status;
      objects.set(url, bytes);
      return 200;
    },
    async openDownload(url, options = {}) {
      const fault = begin('GET', url, options);
      const found = objects.get(url);
      const status = fault.status ?? (found ? 200 : 404);
      if (!found || status !== 200) return { status, start: null, pieces: (async function* () {})() };
      const asked = /^bytes=(\d+)-$/.exec(options.headers?.Range ?? '');
      const start = asked && !fault.ignoresRange ? Number(asked[1]) : 0;
      return {
        status: start > 0 ? 206 : 200,
        start,
        pieces: carry(found.slice(start), fault, options.signal),
      };
    },
  };
  return fake;
}
