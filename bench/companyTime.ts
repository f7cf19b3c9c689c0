import type { Page } from 'playwright-core';
import type { CompanyTimeBench } from './companyTimePage';
import type { Bench } from './measure';
import { longestTask, median, withBenchPage } from './page';

const LARGE = { people: 500, days: 365 };
const SMALL = { people: 5, days: 7 };
const ROUNDS = 7;
const FRAME_MAX_MS = 50;

const inPage = <T>(
  page: Page,
  run: (bench: CompanyTimeBench, size: typeof LARGE) => Promise<T>,
  size = LARGE,
) => page.evaluate(`(${run})(companyTimeBench, ${JSON.stringify(size)})`) as Promise<T>;

/** Compares a company of hundreds with a year of records to a handful of people with a week of them. */
export const companyTime: Bench = () =>
  withBenchPage({ name: 'companyTime', ready: 'companyTimeBench' }, async (browser, page) => {
    const open = (size: typeof LARGE) =>
      inPage(page, (bench, { people, days }) => bench.open(people, days), size);
    const rounds: { large: number; small: number }[] = [];
    // The first round only warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      const times = { small: await open(SMALL), large: await open(LARGE) };
      if (round > 0) rounds.push(times);
    }
    const large = median(rounds.map((times) => times.large));
    const small = median(rounds.map((times) => times.small));
    const growing = await longestTask(browser, page, () =>
      inPage(page, (bench, { people }) => bench.showAll(people)),
    );
    const scrolling = await longestTask(browser, page, () => inPage(page, (bench) => bench.scroll(100)));
    return [
      {
        name: 'company time: opening',
        ratio: large / small,
        limit: 2,
        measured: `${large.toFixed(1)} ms with ${LARGE.people} people and a year, ${small.toFixed(1)} ms with ${SMALL.people} and a week`,
      },
      {
        name: 'company time: longest frame while scrolling through everybody',
        ratio: scrolling / FRAME_MAX_MS,
        limit: 1,
        measured: `${scrolling.toFixed(1)} ms; ${growing.toFixed(1)} ms while the list of everybody grows`,
      },
    ];
  });
