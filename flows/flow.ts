// A practice server, and a phone in a real browser for each person.
import { randomInt } from 'node:crypto';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import type { Concern } from '../practice-server/concern';
import { concerns as allConcerns } from '../practice-server/concerns';
import { PRACTICE_PASSWORD, seed } from '../practice-server/seed';
import {
  type PracticeServer,
  type PracticeServerOptions,
  startPracticeServer,
} from '../practice-server/server';
import { createWorld } from '../practice-server/world';
import { findChromium } from '../scripts/chromium';

export interface PhoneOptions {
  /** Errors in the browser's log that the flow causes on purpose, such as a refused sign-in. */
  readonly expected?: readonly RegExp[];
  /** What the person has allowed; the browser refuses everything else without asking. */
  readonly permissions?: readonly ('notifications' | 'microphone' | 'camera' | 'screen-wake-lock')[];
  /** Runs in the page before the app. Only its source text gets there, so it can't use anything else of its file. */
  readonly beforeApp?: (() => void) | string;
  /** Prepares the phone before the app opens. `watch` is for windows that open later: it notes their errors, too. */
  readonly prepare?: (context: BrowserContext, watch: (page: Page) => void) => Promise<void>;
  /** The phone's time zone, such as "Europe/Lisbon". */
  readonly zone?: string;
}

/** All its phones end with their browser. */
export interface Flow {
  readonly server: PracticeServer;
  /** The address of the app. */
  readonly address: string;
  /** Opens the app on a new phone, where nobody is signed in. */
  phone(options?: PhoneOptions): Promise<Page>;
  /** Opens the app on a new phone and signs in as `NAME@example.org`, such as "ada", "ben" or "cleo". */
  signedIn(name: string, options?: PhoneOptions): Promise<Page>;
  /** Stops the server while `meanwhile` runs, and then starts it again with all its data. */
  outage(meanwhile: () => Promise<void>): Promise<void>;
  /** Moves the clocks of the server and of all phones forward. Works only in a flow with `startsAt`. */
  passTime(ms: number): Promise<void>;
  /** Unexpected errors on any phone since the start. The flow fails if there is one. */
  readonly problems: readonly string[];
  /** Saves a screenshot of each open window as `shots/NAME-1.png` and so on. */
  picture(name: string): Promise<void>;
}

export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findChromium(),
    args: [
      // As on most phones, a pixel of the page is no whole number of the screen's, so that positions have fractions.
      '--force-device-scale-factor=2.625',
      '--use-fake-device-for-media-stream=device-count=3',
      '--use-fake-ui-for-media-stream',
    ],
  });

/** Picks a port below those that systems hand out by themselves, so that no other program takes it during an outage. */
async function serve(options: PracticeServerOptions): Promise<PracticeServer> {
  for (;;) {
    try {
      return await startPracticeServer({ ...options, port: randomInt(11_000, 32_000) });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    }
  }
}

/**
 * `pagesDir` is the folder of the built app. `startsAt` sets all clocks; without it they show the real time. `extra`
 * adds concerns to the practice server.
 */
export async function startFlow(
  browser: Browser,
  pagesDir: string,
  startsAt?: number,
  extra: readonly Concern[] = [],
): Promise<Flow> {
  let clockAheadMs = startsAt === undefined ? 0 : startsAt - Date.now();
  const world = createWorld(() => Date.now() + clockAheadMs);
  const options = { pagesDir, world, concerns: [...allConcerns, ...extra] };
  let server = await serve(options);
  const { port } = server;
  seed(world);
  const address = `http://127.0.0.1:${port}`;
  const problems: string[] = [];
  const pages: Page[] = [];

  const phone = async ({ expected = [], permissions = [], beforeApp, prepare, zone }: PhoneOptions = {}) => {
    const context = await browser.newContext({
      viewport: { width: 412, height: 915 },
      isMobile: true,
      hasTouch: true,
      locale: 'en-GB',
      permissions: [...permissions],
      ...(zone ? { timezoneId: zone } : {}),
    });
    if (startsAt !== undefined) await context.clock.install({ time: world.now() });
    context.setDefaultTimeout(30_000);
    if (beforeApp) {
      await context.addInitScript(typeof beforeApp === 'string' ? { content: beforeApp } : beforeApp);
    }
    const note = (text: string) => {
      // The browser windows of these tests are private ones, which no push service reaches.
      if (text.includes('Push API in incognito')) return;
      if (!expected.some((pattern) => pattern.test(text))) problems.push(text);
    };
    const watch = (page: Page) => {
      page.on('pageerror', (error) => note(error.stack || String(error)));
      page.on('console', (message) => {
        if (message.type() === 'error') note(`${message.text()} (${message.location().url})`);
      });
    };
    await prepare?.(context, watch);
    const page = await context.newPage();
    pages.push(page);
    watch(page);
    await page.goto(address);
    return page;
  };

  return {
    get server() {
      return server;
    },
    address,
    problems,
    phone,
    async signedIn(name, options) {
      const page = await phone(options);
      await signIn(page, `${name}@example.org`);
      await page.getByRole('button', { name: 'Continue' }).click();
      await page.getByRole('tablist').waitFor();
      return page;
    },
    async outage(meanwhile) {
      await server.close();
      await meanwhile();
      server = await startPracticeServer({ ...options, port });
    },
    async passTime(ms) {
      clockAheadMs += ms;
      for (const page of pages) if (!page.isClosed()) await page.clock.fastForward(ms);
    },
    async picture(name) {
      const windows = pages.flatMap((page) => page.context().pages());
      for (const [i, page] of windows.entries()) {
        await page.screenshot({ path: `shots/${name}-${i + 1}.png` });
      }
    },
  };
}

export async function signIn(page: Page, email: string, password = PRACTICE_PASSWORD): Promise<void> {
  await page.getByLabel('Email', { exact: true }).fill(email);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
}

/** The first element with this text. Announcements for screen readers repeat some texts further down in the page. */
export const shown = (page: Page, text: string) => page.getByText(text, { exact: true }).first();
