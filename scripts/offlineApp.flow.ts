import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join, resolve } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { findChromium } from './chromium';
import { offlineApp } from './offlineApp';

const WORKER_MODULE = resolve(import.meta.dirname, '../src/platform/serviceWorker/registration');
const PUBLIC = resolve(import.meta.dirname, '../public');
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript' };
/** A subfolder, as on a host that serves other things as well. */
const BASE = '/chat/';

/**
 * Builds an app that shows its version and, after a click, a text from a script that loads only then. With push messages,
 * the version is also in the script that shows them.
 */
async function buildVersion(root: string, name: string, hasPush = false) {
  writeFileSync(join(root, '.env'), hasPush ? `VITE_PUSH_PROJECT={}\nVITE_JOIN_TOKEN=${name}` : '');
  writeFileSync(
    join(root, 'index.html'),
    '<html><body><main></main><script type="module" src="/main.ts"></script></body></html>',
  );
  writeFileSync(join(root, 'late.ts'), `export const late = 'late ${name}';`);
  writeFileSync(
    join(root, 'main.ts'),
    `import { keepAppOffline } from ${JSON.stringify(WORKER_MODULE)};
     const main = document.querySelector('main');
     main.textContent = '${name}';
     main.onclick = async () => { main.textContent = (await import('./late')).late; };
     void keepAppOffline();`,
  );
  await build({
    root,
    base: BASE,
    publicDir: PUBLIC,
    configFile: false,
    logLevel: 'error',
    plugins: [offlineApp()],
  });
}

/**
 * Serves the built app, and `/answer` beside it. `isDown` breaks all connections; `asksWho` redirects everything to a
 * page that asks for a login. Like many hosts, this one sends no caching headers, and the page for unknown addresses. As
 * in some container images, all files always bear the same date, and so seem never to change.
 */
async function serve(dir: string) {
  const state = { isDown: false, asksWho: false, answers: 0, missed: 0 };
  // Lets the browser reuse its copy for a tenth of this age: for a day.
  const date = new Date(Date.now() - 10 * 86_400_000).toUTCString();
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '', 'http://localhost');
    if (state.isDown) return request.socket.destroy();
    if (pathname === '/who') return response.end('<!doctype html><main>Who are you?</main>');
    if (state.asksWho) return response.writeHead(302, { Location: '/who' }).end();
    if (pathname === '/answer') return response.end(`${++state.answers}`);
    if (!pathname.startsWith(BASE)) return response.writeHead(404).end();
    const path = join(dir, pathname.slice(BASE.length));
    const isThere = pathname === BASE || existsSync(path);
    const file = pathname !== BASE && isThere ? path : join(dir, 'index.html');
    if (!isThere) state.missed += 1;
    if (isThere && request.headers['if-modified-since'] === date) return response.writeHead(304).end();
    response.setHeader('Content-Type', TYPES[extname(file)] ?? 'text/plain');
    response.setHeader('Last-Modified', date);
    response.end(readFileSync(file));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return Object.assign(state, {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}${BASE}`,
  });
}

/** What keeps the browser from installing the app. */
async function obstacles(page: Page) {
  const devtools = await page.context().newCDPSession(page);
  const { errors } = await devtools.send('Page.getAppManifest');
  const { installabilityErrors } = await devtools.send('Page.getInstallabilityErrors');
  return [...errors, ...installabilityErrors.map(({ errorId }) => errorId)];
}

async function prepare() {
  const root = mkdtempSync(join(tmpdir(), 'offline-app-'));
  const browser = await chromium.launch({ executablePath: findChromium() });
  onTestFinished(async () => {
    await browser.close();
    rmSync(root, { recursive: true });
  });
  const context = await browser.newContext();
  return { root, context, page: await context.newPage() };
}

test('a built app installs from a subfolder, opens without its server, and gives way to a newer one that is whole', async () => {
  const { root, page } = await prepare();
  const [assets, away] = [join(root, 'dist/assets'), join(root, 'away')];
  await buildVersion(root, 'one');
  const server = await serve(join(root, 'dist'));
  const text = async () => {
    await page.goto(server.address);
    return page.textContent('main');
  };
  const ask = () =>
    page.evaluate(() =>
      fetch('/answer').then(
        (answer) => answer.text(),
        () => 'no answer',
      ),
    );

  expect(await text()).toBe('one');
  expect(await ask()).toBe('1');
  // Only this one: the tests' browser is a private one, which never installs apps.
  expect(await obstacles(page)).toEqual(['in-incognito']);
  await expect.poll(() => page.evaluate(async () => Boolean(await caches.match(location.href)))).toBe(true);
  server.isDown = true;
  expect(await text()).toBe('one');
  expect(await ask()).toBe('no answer');
  await page.click('main');
  await page.getByText('late one').waitFor();

  await buildVersion(root, 'two');
  renameSync(assets, away);
  server.isDown = false;
  for (const _ of ['at once', 'again']) expect(await text()).toBe('one');
  renameSync(away, assets);
  // The worker may just have failed to update, and tries again at the next visit.
  await expect.poll(text).toBe('two');
  server.isDown = true;
  expect(await text()).toBe('two');
  await page.click('main');
  await page.getByText('late two').waitFor();

  server.isDown = false;
  server.asksWho = true;
  expect(await text()).toBe('Who are you?');
});

test('an app whose files didn’t all arrive at the first visit still opens without its server later', async () => {
  const { root, page } = await prepare();
  await buildVersion(root, 'one');
  const assets = join(root, 'dist/assets');
  const late = join(assets, readdirSync(assets).find((name) => name.startsWith('late'))!);
  const server = await serve(join(root, 'dist'));
  renameSync(late, `${late}.away`);
  await page.clock.install();
  await page.goto(server.address);
  // The worker asks twice before it gives up.
  await expect.poll(() => server.missed).toBe(2);
  renameSync(`${late}.away`, late);
  await expect
    .poll(async () => {
      await page.clock.fastForward(10_000);
      return page.evaluate(async () => Boolean(await caches.match(location.href)));
    })
    .toBe(true);
  server.isDown = true;
  await page.reload();
  await page.click('main');
  await page.getByText('late one').waitFor();
});

test('push messages are taken without the server, and by a newer version while the old one is open', async () => {
  const { root, context, page } = await prepare();
  const logged: string[] = [];
  context.on('console', (message) => logged.push(message.text()));
  const devtools = await context.newCDPSession(await context.newPage());
  let registrationId = '';
  /** The states of the installed workers, oldest first. */
  const versions = new Map<string, string>();
  devtools.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
    registrationId = registrations[0]?.registrationId ?? registrationId;
  });
  devtools.on('ServiceWorker.workerVersionUpdated', (event) => {
    for (const { versionId, status } of event.versions) versions.set(versionId, status);
  });
  await devtools.send('ServiceWorker.enable');

  await buildVersion(root, 'one', true);
  const server = await serve(join(root, 'dist'));
  const { origin } = new URL(server.address);
  /** The worker logs kinds of push messages that it doesn't know. */
  const takes = async (kind: string) => {
    server.isDown = true;
    await devtools.send('ServiceWorker.stopAllWorkers');
    const data = JSON.stringify({ data: { t: kind } });
    await devtools.send('ServiceWorker.deliverPushMessage', { origin, registrationId, data });
    await expect.poll(() => logged.join()).toContain(`unknown wake kind "${kind}"`);
    server.isDown = false;
  };
  await page.goto(server.address);
  await expect.poll(() => [...versions.values()]).toEqual(['activated']);
  await takes('first');

  // The host has only the newer files now.
  await buildVersion(root, 'two', true);
  await page.reload();
  await expect
    .poll(async () => {
      await page.evaluate(async () => (await navigator.serviceWorker.ready).update());
      return [...versions.values()];
    })
    .toEqual(['redundant', 'activated']);
  await takes('second');
});
