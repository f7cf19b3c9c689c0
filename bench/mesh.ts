import type { Bench } from './measure';
import type { MeshBench } from './meshPage';
import { median, withBenchPage } from './page';

const ROUNDS = 9;

/**
 * Somebody who joins a call must see the others in at most 1.5 times what two bare connections without a signaling room
 * take.
 */
export const mesh: Bench = () =>
  withBenchPage(
    {
      name: 'mesh',
      ready: 'meshBench',
      browserArgs: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
    },
    async (_browser, page) => {
      const inPage = (work: keyof MeshBench) => page.evaluate<number>(`meshBench.${work}()`);
      const [ours, bare]: [number[], number[]] = [[], []];
      for (let round = 0; round < ROUNDS; round++) {
        bare.push(await inPage('bare'));
        ours.push(await inPage('ours'));
      }
      const [a, b] = [median(ours), median(bare)];
      const measured = `${a.toFixed(0)} ms from joining, a bare pair of connections ${b.toFixed(0)} ms`;
      return [{ name: 'mesh: the first picture of a call', ratio: a / b, limit: 1.5, measured }];
    },
  );
