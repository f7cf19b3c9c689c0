import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type InlineConfig, type Plugin, preview } from 'vite';
import { findChromium } from '../scripts/chromium';
import app from '../vite.config';

export const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** CPU time of the thread in µs, which doesn't include other work on the machine. */
  readonly tdur?: number;
  readonly args?: { readonly name?: string };
}

/** The tasks on the page's main thread while `work` runs, each in ms of CPU time, from the browser's trace. */
export async function tasksOf(
  browser: Browser,
  page: Page,
  work: () => Promise<unknown>,
): Promise<readonly number[]> {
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
  return tasks.map(({ tdur = 0 }) => tdur / 1000);
}

export const longestTask = async (browser: Browser, page: Page, work: () => Promise<unknown>) =>
  Math.max(...(await tasksOf(browser, page, work)));

interface BenchPage {
  /** The page's script is `bench/<name>Page`. */
  readonly name: string;
  /** The global variable that the page sets when it is ready. */
  readonly ready: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly browserArgs?: readonly string[];
  readonly plugins?: readonly Plugin[];
}

/** Puts the page's script into `page.html`, which all pages share. */
const scriptOf = (name: string): Plugin => ({
  name: 'bench-script',
  transformIndexHtml: { order: 'pre', handler: (html) => html.replace('%SCRIPT%', `./${name}Page`) },
});

/** Builds a page as the app is built, and opens it in a browser of its own. */
export async function withBenchPage<T>(
  { name, ready, headers = {}, browserArgs = [], plugins = [] }: BenchPage,
  measure: (browser: Browser, page: Page) => Promise<T>,
): Promise<T> {
  const outDir = mkdtempSync(join(tmpdir(), 'rozerivu-bench-'));
  const root = resolve(import.meta.dirname, '..');
  const quiet: InlineConfig = {
    root,
    configFile: false,
    logLevel: 'error',
    plugins: [react(), scriptOf(name), ...plugins],
    resolve: app.resolve,
    define: app.define,
  };
  const input = join(root, 'bench/page.html');
  await build({ ...quiet, build: { outDir, emptyOutDir: true, rolldownOptions: { input } } });
  const server = await preview({
    ...quiet,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1', headers },
  });
  const browser = await chromium.launch({ executablePath: findChromium(), args: [...browserArgs] });
  try {
    const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
    await page.goto(`${server.resolvedUrls?.local[0]}bench/page.html`);
    await page.waitForFunction(`globalThis.${ready}`);
    return await measure(browser, page);
  } finally {
    await browser.close();
    await server.close();
    rmSync(outDir, { recursive: true, force: true });
  }
}
