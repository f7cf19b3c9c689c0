import type { Page } from 'playwright-core';
import type { DirectBench } from './directPage';
import type { Bench } from './measure';
import { withBenchPage } from './page';

const ROUNDS = 7;

const inPage = (page: Page, run: (bench: DirectBench) => Promise<number>) =>
  page.evaluate(`(${run})(directBench)`) as Promise<number>;

/**
 * A file sent from device to device, with its hash and the disk, may take at most twice as long as a bare data channel.
 */
export const direct: Bench = () =>
  withBenchPage({ name: 'direct', ready: 'directBench' }, async (_browser, page) => {
    let [ours, bare] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
    for (let round = 0; round < ROUNDS; round++) {
      ours = Math.min(ours, await inPage(page, (bench) => bench.ours()));
      bare = Math.min(bare, await inPage(page, (bench) => bench.bare()));
    }
    const measured = `${ours.toFixed(0)} ms for 32 MB, a bare data channel ${bare.toFixed(0)} ms`;
    return [{ name: 'direct: a file from device to device', ratio: ours / bare, limit: 2, measured }];
  });
