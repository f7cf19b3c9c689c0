import type { Browser, Page } from 'playwright-core';
import type { Bench, Figure } from './measure';
import { longestTask, median, withBenchPage } from './page';
import type { ThreadBench } from './threadPage';

const MANY = 10_000;
/** Enough messages to scroll through, and too few to slow anything down. */
const FEW = 500;
const ROUNDS = 5;
const PICTURES = 1000;
const STALL_MAX_MS = 50;

const inPage = <T>(page: Page, run: (bench: ThreadBench, count: number) => Promise<T>, count: number) =>
  page.evaluate(`(${run})(threadBench, ${count})`) as Promise<T>;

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

/** Compares ten thousand messages with few: the cost of a thread must not depend on how much of it is loaded. */
export const thread: Bench = () =>
  withBenchPage({ name: 'thread', ready: 'threadBench' }, async (browser, page) => {
    const rounds: { many: Times; few: Times }[] = [];
    // The first round only warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      const times = { few: await measure(browser, page, FEW), many: await measure(browser, page, MANY) };
      if (round > 0) rounds.push(times);
    }
    await inPage(page, (bench, n) => bench.openPictures(n), PICTURES);
    let seen = 0;
    const stall = await longestTask(browser, page, async () => {
      seen = await inPage(page, (bench, n) => bench.scrollPictures(n), 1000);
    });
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
      {
        name: 'thread: longest frame while scrolling through pictures',
        ratio: stall / STALL_MAX_MS,
        limit: 1,
        measured: `${stall.toFixed(1)} ms, ${seen} of ${PICTURES} pictures seen`,
      },
    ];
  });
