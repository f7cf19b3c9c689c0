import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join, resolve } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { findChromium } from './chromium';
import { offlineApp } from './offlineApp';

const WORKER_MODULE = resolve(import.meta.dirname, '../src/platform/appWorker');
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript' };

/** An app that shows its version and, a click later, a text from a file of its own. */
async function buildVersion(root: string, name: string) {
  writeFileSync(join(root, 'index.html'), '<body><script type="module" src="/main.ts"></script></body>');
  writeFileSync(join(root, 'late.ts'), `export const late = 'late ${name}';`);
  writeFileSync(
    join(root, 'main.ts'),
    `import { keepAppOffline } from ${JSON.stringify(WORKER_MODULE)};
     document.body.textContent = '${name}';
     document.body.onclick = async () => { document.body.textContent = (await import('./late')).late; };
     void keepAppOffline();`,
  );
  await build({ root, configFile: false, logLevel: 'error', plugins: [offlineApp()] });
}

/** A server for the built app and one answer of its own; nobody reaches it while `isDown`. */
async function serve(dir: string) {
  const state = { isDown: false, answers: 0 };
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '', 'http://localhost');
    if (state.isDown) return request.socket.destroy();
    if (pathname === '/answer') return response.end(`${++state.answers}`);
    const file = pathname === '/' ? '/index.html' : pathname;
    try {
      const content = readFileSync(join(dir, file));
      response.setHeader('Content-Type', TYPES[extname(file)] ?? 'text/plain');
      response.end(content);
    } catch {
      response.writeHead(404).end();
    }
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return Object.assign(state, { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` });
}

/** The scripts that the worker has kept. */
const keptScripts = (page: Page) =>
  page.evaluate(async () => (await (await caches.open('rozerivu-app')).keys()).length);

test('a built app opens without its server, and a newer one takes its place', async () => {
  const root = mkdtempSync(join(tmpdir(), 'offline-app-'));
  const browser = await chromium.launch({ executablePath: findChromium() });
  onTestFinished(async () => {
    await browser.close();
    rmSync(root, { recursive: true });
  });
  await buildVersion(root, 'one');
  const server = await serve(join(root, 'dist'));
  const context = await browser.newContext();
  const page = await context.newPage();
  const shows = async (text: string) => {
    await page.goto(server.address);
    expect(await page.textContent('body')).toContain(text);
  };
  const ask = () =>
    page.evaluate(() =>
      fetch('/answer').then(
        (answer) => answer.text(),
        () => 'no answer',
      ),
    );

  await shows('one');
  await expect.poll(() => keptScripts(page)).toBe(2);
  await shows('one');
  expect(await ask()).toBe('1');
  server.isDown = true;
  await shows('one');
  expect(await ask()).toBe('no answer');
  await page.click('body');
  await page.getByText('late one').waitFor();

  await buildVersion(root, 'two');
  server.isDown = false;
  await shows('two');
  await expect.poll(() => keptScripts(page)).toBe(4);
  await page.goto('about:blank');
  server.isDown = true;
  await expect
    .poll(async () => {
      await page.goto(server.address);
      return page.textContent('body');
    })
    .toContain('two');
  expect(await keptScripts(page)).toBe(2);
});
