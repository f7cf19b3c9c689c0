import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { buildApp } from '../flows/builtApp';
import { type Flow, launchBrowser, signIn, startFlow } from '../flows/flow';
import { accountOf } from '../flows/steps';
import { findChromium } from '../scripts/chromium';
import type { Bench, Figure } from './measure';
import { withBenchPage } from './page';

/** About how many times slower a phone is than a desktop computer. */
const SLOWER = 6;
const ROUNDS = 7;
const BURST = 5000;
const PHONE = { viewport: { width: 412, height: 915 }, isMobile: true, hasTouch: true, locale: 'en-GB' };

/** The quickest round counts: whatever else the machine does can only make a round slower. */
const quickestOf = (times: readonly number[]) => Math.min(...times);

async function slowDown(page: Page, rate: number): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setCPUThrottlingRate', { rate });
}

/**
 * Runs in the page before its own scripts. No function in it may have a name: tsx makes those call a helper that the
 * page lacks.
 */
const noteText = (text: string) =>
  Object.assign(globalThis, {
    shownAt: (async () => {
      while (!document.getElementById('root')?.textContent?.includes(text))
        await new Promise(requestAnimationFrame);
      await new Promise((done) => setTimeout(done));
      return performance.now();
    })(),
  });

/** The time from opening the address until the text is shown, in ms. */
async function timeToOpen(context: BrowserContext, address: string, text: string): Promise<number> {
  const page = await context.newPage();
  await page.addInitScript(noteText, text);
  await slowDown(page, SLOWER);
  await page.goto(address);
  const time = await page.evaluate(() => (globalThis as unknown as { shownAt: Promise<number> }).shownAt);
  await page.close();
  return time;
}

/** The time from lifting the finger until an element that matches `sign` is visible, in ms. */
async function timeToPress(page: Page, target: string, sign: string): Promise<number> {
  const box = await page.locator(target).filter({ visible: true }).first().boundingBox();
  if (!box) throw new Error(`There is no ${target} to press`);
  await page.evaluate((sign) => {
    let liftedAt = 0;
    addEventListener('pointerup', (event) => (liftedAt = event.timeStamp), { capture: true, once: true });
    Object.assign(globalThis, {
      answer: (async () => {
        while (
          !liftedAt ||
          ![...document.querySelectorAll<HTMLElement>(sign)].some((element) => element.checkVisibility())
        )
          await new Promise(requestAnimationFrame);
        await new Promise((done) => setTimeout(done));
        return performance.now() - liftedAt;
      })(),
    });
  }, sign);
  await page.touchscreen.tap(box.x + box.width / 2, box.y + box.height / 2);
  return page.evaluate(() => (globalThis as unknown as { answer: Promise<number> }).answer);
}

const tab = (name: string) => `[role=tab][aria-label^="${name}"]`;
const selected = (name: string) => `${tab(name)}[aria-selected=true]`;
const CONVERSATION = 'role=button[name=/^Ben/]';

interface Press {
  readonly what: string;
  readonly target: string;
  /** The selector of what appears after the press. */
  readonly sign: string;
  /** Pressed afterwards to go back, which isn't measured. */
  readonly back?: string;
}

const tabPress = (name: string): Press => ({ what: name, target: tab(name), sign: selected(name) });

/** Everyday presses, one after another. The last ones end where the first began. */
const PRESSES: readonly Press[] = [
  ...['Home', 'Friends', 'You'].map(tabPress),
  {
    what: 'a settings page',
    target: 'role=button[name=/^Privacy/]',
    sign: '[role=dialog][aria-label=Privacy]',
    back: 'role=button[name="Back"]',
  },
  tabPress('Messages'),
  {
    what: 'search',
    target: 'role=button[name=/^Search/]',
    sign: '[aria-label="Close search"]',
    back: 'role=button[name="Close search"]',
  },
  { what: 'a conversation', target: CONVERSATION, sign: '[data-testid=thread-back]' },
  {
    what: 'the emoji',
    target: '[data-testid=composer-emoji]',
    sign: '[data-testid=emoji-search-open]',
    back: '[data-testid=composer-emoji]',
  },
  {
    what: 'a profile',
    target: '[data-testid=thread-title]',
    sign: '[data-testid=profile-back]',
    back: '[data-testid=profile-back]',
  },
];

async function starts(flow: Flow, empty: string): Promise<Figure[]> {
  const times: Record<'new' | 'newEmpty' | 'later' | 'laterEmpty', number[]> = {
    new: [],
    newEmpty: [],
    later: [],
    laterEmpty: [],
  };
  const browser = await launchBrowser();
  for (let round = 0; round < ROUNDS; round++) {
    for (const [to, address, text] of [
      [times.newEmpty, empty, 'Hello'],
      [times.new, flow.address, 'Sign in'],
    ] as const) {
      const context = await browser.newContext(PHONE);
      to.push(await timeToOpen(context, address, text));
      await context.close();
    }
  }
  await browser.close();

  // A profile on disk, as a phone has one: the browser caches compiled code there.
  const profile = mkdtempSync(join(tmpdir(), 'rozerivu-profile-'));
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    ...PHONE,
  });
  try {
    const page = await context.newPage();
    await page.goto(flow.address);
    await signIn(page, 'ada@example.org');
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('button', { name: /^Ben/ }).waitFor();
    await page.close();
    for (let round = -3; round < ROUNDS; round++) {
      const bare = await timeToOpen(context, empty, 'Hello');
      const ours = await timeToOpen(context, flow.address, 'still on for lunch');
      if (round < 0) continue;
      times.laterEmpty.push(bare);
      times.later.push(ours);
    }
  } finally {
    await context.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
  const figure = (name: string, ours: readonly number[], bare: readonly number[], limit: number): Figure => {
    const [app, page] = [quickestOf(ours), quickestOf(bare)];
    const measured = `${app.toFixed(0)} ms, an empty page ${page.toFixed(0)} ms`;
    return { name: `app: ${name}`, ratio: app / page, limit, measured };
  };
  return [
    // Browsers look up more of a large script while they are measured: without that, this takes a sixth less.
    figure('first start to the sign-in form', times.new, times.newEmpty, 2.5),
    figure('later start to the conversations', times.later, times.laterEmpty, 3),
  ];
}

async function presses(flow: Flow, browser: Browser, empty: string): Promise<Figure[]> {
  const emptyPage = await (await browser.newContext(PHONE)).newPage();
  await emptyPage.goto(empty);
  const ada = await flow.signedIn('ada');
  await ada.getByRole('tab', { name: /^Messages/ }).click();
  await ada.locator(CONVERSATION).waitFor();
  // Tabs that weren't opened yet are rendered ahead after a while; that must be over before the measuring.
  await ada.getByRole('heading', { name: 'Friends', includeHidden: true }).waitFor({ state: 'attached' });
  await slowDown(ada, SLOWER);
  await slowDown(emptyPage, SLOWER);
  const bare: number[] = [];
  const ours = new Map<string, number[]>();
  const note = (what: string, time: number) => ours.set(what, [...(ours.get(what) ?? []), time]);
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await timeToPress(emptyPage, '[role=tab]', `[aria-selected=${round % 2 === 0}]`));
    for (const { what, target, sign, back } of PRESSES) {
      note(what, await timeToPress(ada, target, sign));
      if (!back) continue;
      await ada.locator(back).filter({ visible: true }).click();
      await ada.locator(sign).filter({ visible: true }).waitFor({ state: 'hidden' });
    }
    await ada.getByRole('button', { name: 'Back' }).click();
    await ada.locator(selected('Messages')).waitFor();
  }

  const [adaId, benId] = [accountOf(flow, 'Ada').id, accountOf(flow, 'Ben').id];
  for (let round = 0; round < ROUNDS; round++) {
    for (let i = 0; i < BURST; i++) {
      const [id, body] = [`burst${round}-${i}`, `Burst ${round}, ${i}`];
      flow.server.hub.push([adaId], {
        type: 'dm',
        message: { id, ts: Date.now(), fromUserId: benId, toUserId: adaId, body },
      });
    }
    note(
      `Friends while ${BURST} messages arrive`,
      await timeToPress(ada, tab('Friends'), selected('Friends')),
    );
    await ada.locator(tab('Messages')).click();
    await ada
      .getByText(`Burst ${round}, ${BURST - 1}`)
      .filter({ visible: true })
      .waitFor();
  }

  const yardstick = quickestOf(bare);
  return [...ours].map(([what, times]) => ({
    name: `app: press on ${what}`,
    ratio: quickestOf(times) / yardstick,
    limit: 3,
    measured: `${quickestOf(times).toFixed(0)} ms, a button on an empty page ${yardstick.toFixed(0)} ms`,
  }));
}

/** What a person waits for, at the speed of a phone, against the same on an almost empty page. */
export const app: Bench = () =>
  withBenchPage({ name: 'empty', ready: 'emptyPage' }, async (browser, emptyPage) => {
    const { dir, remove } = await buildApp();
    const flow = await startFlow(browser, dir);
    try {
      const empty = emptyPage.url();
      return [...(await starts(flow, empty)), ...(await presses(flow, browser, empty))];
    } finally {
      await flow.server.close();
      remove();
    }
  });
