import type { Page } from 'playwright-core';
import { describe } from 'vitest';
import type { HostHabits } from './appHost';
import { attach } from './attaching';
import { caller, hangUp, hearMore } from './callers';
import { test as anyHost, expect, keptOffline, shown, stored } from './harness';
import { picture } from './sender';
import { back, button, field, open, pictures, tab } from './steps';

const TEN_DAYS_AGO = new Date(Date.now() - 10 * 86_400_000).toUTCString();

const HOSTS: Readonly<Record<string, HostHabits>> = {
  // Without caching headers, a browser reuses a file for a tenth of its age: here, for a day.
  'says nothing on caching, and gives the page for unknown addresses': {
    givesPage: true,
    cacheHeaders: () => ({ 'Last-Modified': TEN_DAYS_AGO }),
  },
  'has whatever lies under assets kept for a year, even the page': {
    givesPage: true,
    cacheHeaders: (path) => ({
      'Cache-Control': path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'max-age=600',
    }),
  },
  'has nothing kept, and no page for unknown addresses': {
    givesPage: false,
    cacheHeaders: () => ({ 'Cache-Control': 'no-store' }),
  },
};

const version = (page: Page) =>
  page.evaluate(() =>
    Number(/\.v(\d+)\.js/.exec(document.querySelector<HTMLScriptElement>('script[src]')!.src)?.[1]),
  );

/** What the browser logs about files that are missing or cut off on the host. */
const halfway = { expected: [/Failed to load resource/, /ERR_/, /SyntaxError/, /MIME type/, /integrity/] };

describe.each(Object.entries(HOSTS))('a host that %s', (_, habits) => {
  const test = anyHost.override('hostHabits', habits);

  test('each start finds a whole version while newer ones are copied up', async ({ flow, host }) => {
    host!.copy(1);
    const ada = await flow.signedIn('ada', halfway);
    await keptOffline(ada, '.v1.js');
    await open(ada, 'Ben');
    await field(ada).fill('Half a sentence');
    await back(ada);
    await stored(ada, 'rozerivu.drafts.v1');

    host!.copyHalf(2);
    const ben = await flow.phone(halfway);
    await ada.reload();
    await tab(ada, 'You').click();
    await button(ada, 'Sign out').waitFor();
    expect(await version(ada)).toBe(1);

    host!.copy(2);
    await ben.getByLabel('Password', { exact: true }).waitFor();
    await ada.reload();
    await ada.getByRole('tablist').waitFor();
    expect(await version(ada)).toBe(2);
    await ada.context().setOffline(true);
    await button(ada, 'New message').click();
    await ada.getByRole('dialog').waitFor();
    await ada.reload();
    await tab(ada, 'You').click();
    await button(ada, 'Sign out').waitFor();
    expect(await version(ada)).toBe(2);
    await ada.context().setOffline(false);

    host!.copy(3);
    const page = await ada.context().newPage();
    await page.goto(flow.address);
    await open(page, 'Ben');
    await expect.poll(() => field(page).inputValue()).toBe('Half a sentence');
    expect(await version(page)).toBe(3);
  });
});

const test = anyHost.override('hostHabits', HOSTS['has nothing kept, and no page for unknown addresses']);

test('a call is answered, and goes on, while the host has newer versions only', async ({ flow, host }) => {
  host!.copy(1);
  const ada = await caller(flow, 'ada', halfway.expected);
  const ben = await caller(flow, 'ben', halfway.expected);
  await Promise.all([keptOffline(ada, '.v1.js'), keptOffline(ben, '.v1.js')]);
  host!.copy(2);
  await ben.reload();
  await open(ben, 'Ada');
  expect(await version(ben)).toBe(2);
  host!.copy(3);
  await button(ben, 'Call Ada').click();
  await button(ada, 'Accept').click();
  await hearMore(ada, ben);
  host!.copyHalf(4);
  await hearMore(ada, ben);
  await hangUp(ada);
});

test('pictures are sent while the host has newer versions only, also by a browser that keeps no files', async ({
  flow,
  host,
}) => {
  host!.copy(1);
  const beforeApp = () => Object.defineProperty(Navigator.prototype, 'serviceWorker', { value: undefined });
  const ada = await flow.signedIn('ada', { ...halfway, beforeApp });
  const ben = await flow.signedIn('ben', halfway);
  const [arrived] = await Promise.all([ada.waitForResponse(/forMedia/), ada.reload()]);
  await arrived.finished();
  host!.copy(2);
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  await attach(ada, 'Photos & videos', [picture('Lake', 900, 600, 0)]);
  await button(ada, 'Send').click();
  await pictures(ben).waitFor();
});

test('scripts that the first visit couldn’t load are requested again, and block nothing else meanwhile', async ({
  flow,
  host,
}) => {
  host!.copy(1, ['opened', 'RunningCall', 'AlertHost']);
  const ada = await caller(flow, 'ada', halfway.expected);
  const ben = await caller(flow, 'ben', halfway.expected);
  await open(ada, 'Ben');
  await shown(ada, "Can't reach the server. Check your connection.").waitFor();
  await back(ada);
  host!.copy(1, ['RunningCall', 'AlertHost']);
  await open(ada, 'Ben');
  await button(ada, 'Call Ben').click();
  await button(ben, 'Accept').click();
  await button(ben, 'Try again').waitFor();
  await hangUp(ben);
  await tab(ben, 'You').click();
  await button(ben, 'Sign out').click();
  host!.copy(1);
  await shown(ben, 'Sign out of Rozerivu on this phone?').waitFor();
});

test('a version that the server refuses gives way to the newer one as soon as that is whole', async ({
  flow,
  host,
}) => {
  host!.copy(1);
  const ada = await flow.signedIn('ada', halfway);
  await keptOffline(ada, '.v1.js');
  host!.copyHalf(2);
  flow.server.mischief.minVersion = '100.0';
  flow.server.dropSockets();
  await button(ada, 'Reload').click();
  await ada.getByRole('progressbar', { name: 'Starting' }).waitFor();
  flow.server.mischief.minVersion = null;
  host!.copy(2);
  await ada.getByRole('tablist').waitFor();
  expect(await version(ada)).toBe(2);
});
