import type { Page } from 'playwright-core';
import type { CompanyTimeBench } from './companyTimePage';
import type { Bench } from './measure';
import { longestTask, median, withBenchPage } from './page';

const LARGE = { people: 500, days: 365 };
const SMALL = { people: 5, days: 7 };
/** Requests in a long list and in a short one. */
const MANY = 400;
const FEW = 30;
const ROUNDS = 7;
const FRAME_MAX_MS = 50;
/** The processor works at a quarter of its speed while requests are shown, as a phone's does. */
const SLOWED = 4;

const inPage = <T, A = null>(
  page: Page,
  run: (bench: CompanyTimeBench, given: A) => Promise<T>,
  given = null as A,
) => page.evaluate(`(${run})(companyTimeBench, ${JSON.stringify(given)})`) as Promise<T>;

/** Compares a company of hundreds with a year of records to a handful of people with a week of them. */
export const companyTime: Bench = () =>
  withBenchPage({ name: 'companyTime', ready: 'companyTimeBench' }, async (browser, page) => {
    async function compare<A>(
      run: (bench: CompanyTimeBench, size: A) => Promise<number>,
      large: A,
      small: A,
    ) {
      const rounds: { large: number; small: number }[] = [];
      // The first round only warms up.
      for (let round = 0; round <= ROUNDS; round++) {
        const times = { small: await inPage(page, run, small), large: await inPage(page, run, large) };
        if (round > 0) rounds.push(times);
      }
      const times = {
        large: median(rounds.map((round) => round.large)),
        small: median(rounds.map((round) => round.small)),
      };
      const inWords = (largeSize: string, smallSize: string) =>
        `${times.large.toFixed(1)} ms with ${largeSize}, ${times.small.toFixed(1)} ms with ${smallSize}`;
      return { ratio: times.large / times.small, inWords };
    }

    const opening = await compare((bench, { people, days }) => bench.open(people, days), LARGE, SMALL);
    await inPage(page, (bench) => bench.showAll('people'));
    const scrolling = await longestTask(browser, page, () => inPage(page, (bench) => bench.scroll(100)));

    const phone = await page.context().newCDPSession(page);
    await phone.send('Emulation.setCPUThrottlingRate', { rate: SLOWED });
    const deciding = await compare((bench, waiting) => bench.approve(waiting), MANY, FEW);
    const showing = await compare((bench, asked) => bench.showRequests(asked), MANY, FEW);
    return [
      {
        name: 'company time: opening',
        ratio: opening.ratio,
        limit: 2,
        measured: opening.inWords(`${LARGE.people} people and a year`, `${SMALL.people} people and a week`),
      },
      {
        name: 'company time: longest frame while scrolling through everybody',
        ratio: scrolling / FRAME_MAX_MS,
        limit: 1,
        measured: `${scrolling.toFixed(1)} ms`,
      },
      {
        name: 'company time: until the first of many requests can be approved',
        ratio: deciding.ratio,
        limit: 2,
        measured: deciding.inWords(`${MANY} requests`, `${FEW}`),
      },
      {
        name: 'company time: until all own requests are shown and the page is at rest',
        ratio: showing.ratio,
        limit: 3,
        measured: showing.inWords(`${MANY} requests`, `${FEW}`),
      },
    ];
  });
