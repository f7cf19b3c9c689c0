import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type InlineConfig, preview } from 'vite';
import { findChromium } from '../scripts/chromium';
import app from '../vite.config';
import type { Bench, Figure } from './measure';
import type { ThreadBench } from './threadPage';

const MANY = 10_000;
/** Enough to scroll through, and little enough to cost nothing by its number. */
const FEW = 500;
const ROUNDS = 5;

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** The time that the thread worked, in µs; others that keep the machine busy don't count. */
  readonly tdur?: number;
  readonly args?: { readonly name?: string };
}

const inPage = <T>(page: Page, run: (bench: ThreadBench, count: number) => Promise<T>, count: number) =>
  page.evaluate(`(${run})(threadBench, ${count})`) as Promise<T>;

/** The longest single piece of work on the page's thread, in ms, from the browser's own timeline. */
async function longestTask(browser: Browser, page: Page, work: () => Promise<void>): Promise<number> {
  await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline'] });
  await work();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: TraceEvent[];
  };
  const pageThreads = new Set(
    traceEvents
      .filter(({ name, args }) => name === 'thread_name' && args?.name === 'CrRendererMain')
      .map(({ pid, tid }) => `${pid} ${tid}`),
  );
  const tasks = traceEvents.filter(
    ({ name, pid, tid }) => name === 'RunTask' && pageThreads.has(`${pid} ${tid}`),
  );
  if (tasks.length === 0) throw new Error('The timeline holds no work of the page');
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur / 1000));
}

interface Times {
  readonly open: number;
  readonly scroll: number;
  readonly receive: number;
  readonly type: number;
}

async function measure(browser: Browser, page: Page, count: number): Promise<Times> {
  const open = await inPage(page, (bench, n) => bench.open(n), count);
  const scroll = await longestTask(browser, page, () => inPage(page, (bench, n) => bench.scroll(n), 120));
  await inPage(page, (bench, n) => bench.open(n), count);
  const receive = await longestTask(browser, page, () => inPage(page, (bench, n) => bench.receive(n), 20));
  await page.getByTestId('composer-input').focus();
  const type = await longestTask(browser, page, () =>
    page.keyboard.type('See you there at ten', { delay: 20 }),
  );
  return { open, scroll, receive, type };
}

const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/** Ten thousand messages against few: what a thread costs must not depend on how much of it is loaded. */
export const thread: Bench = async () => {
  const outDir = mkdtempSync(join(tmpdir(), 'rozerivu-bench-'));
  const root = resolve(import.meta.dirname, '..');
  const quiet: InlineConfig = {
    root,
    configFile: false,
    logLevel: 'error',
    plugins: [react()],
    resolve: app.resolve,
    define: app.define,
  };
  const input = join(root, 'bench/thread.html');
  await build({ ...quiet, build: { outDir, emptyOutDir: true, rollupOptions: { input } } });
  const server = await preview({ ...quiet, build: { outDir }, preview: { port: 0, host: '127.0.0.1' } });
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
    await page.goto(`${server.resolvedUrls?.local[0]}bench/thread.html`);
    await page.waitForFunction('globalThis.threadBench');
    const rounds: { many: Times; few: Times }[] = [];
    // The first round only warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      const times = { few: await measure(browser, page, FEW), many: await measure(browser, page, MANY) };
      if (round > 0) rounds.push(times);
    }
    const figure = (name: string, of: keyof Times, limit: number): Figure => {
      const many = median(rounds.map((times) => times.many[of]));
      const few = median(rounds.map((times) => times.few[of]));
      const measured = `${many.toFixed(1)} ms with ${MANY} messages, ${few.toFixed(1)} ms with ${FEW}`;
      return { name: `thread: ${name}`, ratio: many / few, limit, measured };
    };
    return [
      figure('opening', 'open', 2),
      figure('longest frame while scrolling', 'scroll', 2),
      figure('longest frame as messages arrive', 'receive', 2),
      figure('longest frame while typing', 'type', 2),
    ];
  } finally {
    await browser.close();
    await server.close();
    rmSync(outDir, { recursive: true, force: true });
  }
};
