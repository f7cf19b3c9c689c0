// The `test` function of all flows, with a server and phones of its own for each test.
import type { Page } from 'playwright-core';
import { test as base, expect, inject } from 'vitest';
import { type AppHost, type HostHabits, startAppHost } from './appHost';
import { launchBrowser, startFlow } from './flow';

export { type Flow, shown, signIn } from './flow';
export { expect };

const isStored = (page: Page, key: string): Promise<boolean> =>
  page.evaluate(
    (key) =>
      new Promise<boolean>((done, fail) => {
        const opening = indexedDB.open('rozerivu-secure');
        opening.onerror = () => fail(opening.error);
        opening.onsuccess = () => {
          const found = opening.result.transaction('values').objectStore('values').get(key);
          found.onsuccess = () => {
            opening.result.close();
            // An empty list or record is stored early on, and counts as nothing: two bytes, and 16 of the seal.
            done(found.result !== undefined && found.result.sealed.byteLength !== 18);
          };
        };
      }),
    key,
  );

/** Waits until the phone's secure store holds this key, so that a reload finds it. */
export const stored = (page: Page, key: string): Promise<void> =>
  expect.poll(() => isStored(page, key)).toBe(true);

/** Waits until the phone's secure store no longer holds this key. */
export const removed = (page: Page, key: string): Promise<void> =>
  expect.poll(() => isStored(page, key)).toBe(false);

/**
 * Waits until the phone has cached all files of the app, so that it opens offline. `version` is a part of a script's
 * name, such as ".v1.js".
 */
export const keptOffline = (page: Page, version = ''): Promise<void> =>
  expect
    .poll(() => page.evaluate(async () => (await caches.match(`${location.origin}/`))?.text()))
    .toContain(version);

export const test = base
  /** The folder of the built app. */
  .extend('pagesDir', () => inject('pagesDir'))
  .extend('startsAt', (): number | undefined => undefined)
  .extend('hostHabits', (): HostHabits | undefined => undefined)
  /**
   * The host from which the phones load the app if the test sets `hostHabits`. The test has to copy a first version
   * there.
   */
  .extend('host', ({ hostHabits, pagesDir, onTestFinished }): AppHost | undefined => {
    const host = hostHabits && startAppHost(pagesDir, hostHabits);
    onTestFinished(() => host?.close());
    return host;
  })
  .extend('flow', async ({ pagesDir, startsAt, host, task, onTestFinished }) => {
    const browser = await launchBrowser();
    const flow = await startFlow(browser, pagesDir, startsAt, host && [host.concern]);
    // Not in a cleanup of the runner's: it waits for one without a limit, and if that fails, all retries fail, too.
    onTestFinished(async () => {
      if (task.result?.state === 'fail') await flow.picture(task.name.replace(/\W+/g, '-')).catch(() => {});
      // Ends all phones at once, and is killed if it hangs.
      await browser.close();
      await flow.server.close();
      expect(flow.problems).toEqual([]);
    });
    return flow;
  });
