import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as pass } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Plugin } from 'vite';
import type { FilesBench } from './filesPage';
import type { Bench } from './measure';
import { longestTask, withBenchPage } from './page';

const ROUNDS = 25;
const MEMORY_MAX_BYTES = 32 * 1024 * 1024;
const STALL_MAX_MS = 50;
/**
 * A gigabit a second, the fastest connection that a phone may have. Without this limit, a server on the same machine
 * would have the browser read without a pause, which holds up any page.
 */
const LINE_BYTES_PER_MS = 125_000;

const inPage = <T>(page: Page, run: (bench: FilesBench) => Promise<T>) =>
  page.evaluate(`(${run})(filesBench)`) as Promise<T>;

async function sendAsALineWould(pieces: readonly Buffer[], response: ServerResponse): Promise<void> {
  const start = performance.now();
  let sent = 0;
  for (const piece of pieces) {
    response.write(piece);
    sent += piece.length;
    const early = sent / LINE_BYTES_PER_MS - (performance.now() - start);
    if (early > 1) await pass(early);
  }
  response.end();
}

/** Keeps the last file uploaded, on the page's own address. */
function fileServer(): Plugin {
  let pieces: Buffer[] = [];
  const serve = (request: IncomingMessage, response: ServerResponse) => {
    if (request.method === 'GET') {
      void sendAsALineWould(pieces, response);
      return;
    }
    pieces = [];
    request.on('data', (piece: Buffer) => pieces.push(piece));
    request.on('end', () => response.end());
  };
  return {
    name: 'file-server',
    configurePreviewServer: ({ middlewares }) => void middlewares.use('/file', serve),
  };
}

const megabytes = (bytes: number) => (bytes / 1024 / 1024).toFixed(1);

/** The largest file that may be sent: encrypted and decrypted, uploaded and downloaded. */
export const files: Bench = () => {
  const page = {
    name: 'files',
    ready: 'filesBench',
    plugins: [fileServer()],
    // Only an isolated page can measure its memory; the browser flag makes the answer immediate.
    headers: { 'Cross-Origin-Opener-Policy': 'same-origin', 'Cross-Origin-Embedder-Policy': 'require-corp' },
    browserArgs: ['--enable-blink-features=ForceEagerMeasureMemory'],
  };
  return withBenchPage(page, async (browser, page) => {
    const best = { ours: Number.POSITIVE_INFINITY, bare: Number.POSITIVE_INFINITY };
    for (let round = 0; round < ROUNDS; round++) {
      best.ours = Math.min(best.ours, await inPage(page, (bench) => bench.ours()));
      best.bare = Math.min(best.bare, await inPage(page, (bench) => bench.bare()));
    }

    await inPage(page, (bench) => bench.prepare());
    // The first transfer starts the worker, which then stays.
    await inPage(page, (bench) => bench.sendAndReceive());
    const { hashing, sending, receiving } = await inPage(page, (bench) => bench.sendAndReceive());
    const stall = await longestTask(browser, page, async () => {
      await inPage(page, (bench) => bench.sendAndReceive());
    });

    const before = await inPage(page, (bench) => bench.memory());
    let peak = 0;
    let under = true;
    const work = inPage(page, (bench) => bench.sendAndReceive()).finally(() => {
      under = false;
    });
    while (under) peak = Math.max(peak, await inPage(page, (bench) => bench.memory()));
    await work;

    const [taken, ms] = [peak - before, (time: number) => `${time.toFixed(0)} ms`];
    return [
      {
        name: 'files: encrypting and decrypting 64 MB',
        ratio: best.ours / best.bare,
        limit: 1.3,
        measured: `${ms(best.ours)}, bare WebCrypto ${ms(best.bare)}`,
      },
      {
        name: 'files: memory while 64 MB go out and come in',
        ratio: taken / MEMORY_MAX_BYTES,
        limit: 1,
        measured: `${megabytes(taken)} MB beyond ${megabytes(before)} MB`,
      },
      {
        name: 'files: longest stall of the page meanwhile',
        ratio: stall / STALL_MAX_MS,
        limit: 1,
        measured: ms(stall),
      },
      {
        name: 'files: their way, with digests and the disk',
        measured: `hashed in ${ms(hashing)}, sent in ${ms(sending)}, received in ${ms(receiving)}`,
      },
    ];
  });
};
