import { readFile } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { transformWithOxc } from 'vite';
import { WebSocketServer } from 'ws';
import { buildApp } from '../flows/builtApp';
import { launchBrowser, shown, startFlow } from '../flows/flow';
import { button, open } from '../flows/steps';
import type { CallBench } from './callPage';
import type { Bench } from './measure';
import { median } from './page';

const ROUNDS = 9;
/** How long a call rings: the person called needs a moment to see who it is. */
const RINGS_MS = 1000;

interface Times {
  readonly sound: number;
  readonly picture: number;
}

const ask = (page: Page, question: keyof CallBench, ...args: readonly unknown[]) =>
  page.evaluate<number>(`callBench.${question}(${args.map((arg) => JSON.stringify(arg)).join()})`);

/** The times from accepting a call until both people are heard, and until the one who accepted is seen. */
async function timesOf(
  caller: Page,
  called: Page,
  sound: keyof CallBench,
  picture: keyof CallBench,
): Promise<Times> {
  const [heard, hears, seen] = await Promise.all([
    ask(caller, sound),
    ask(called, sound),
    ask(caller, picture),
  ]);
  const begun = await ask(called, 'acceptedAt');
  return { sound: Math.max(heard, hears) - begun, picture: seen - begun };
}

/** Relays messages between two pages. */
function startRelay() {
  const relay = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  relay.on('connection', (from) =>
    from.on('message', (data) => {
      for (const to of relay.clients) if (to !== from) to.send(String(data));
    }),
  );
  return { url: () => `ws://127.0.0.1:${(relay.address() as AddressInfo).port}`, close: () => relay.close() };
}

/** A call must connect in at most 1.5 times what two bare connections with the same devices take. */
export const call: Bench = async () => {
  const [app, browser] = [await buildApp(), await launchBrowser()];
  const flow = await startFlow(browser, app.dir);
  const relay = startRelay();
  try {
    const source = await readFile(join(import.meta.dirname, 'callPage.ts'), 'utf8');
    const { code } = await transformWithOxc(source, 'callPage.ts');
    const beforeApp = `(() => {${code.replace('export {};', '')}})();`;
    const phone = (name: string) =>
      flow.signedIn(name, { permissions: ['microphone', 'camera', 'screen-wake-lock'], beforeApp });
    const [ada, ben] = [await phone('ada'), await phone('ben')];
    await open(ada, 'Ben');

    const bare = async () => {
      await Promise.all([ask(ada, 'prepare', relay.url(), true), ask(ben, 'prepare', relay.url(), false)]);
      await ask(ben, 'comeIn');
      const times = await timesOf(ada, ben, 'bareSound', 'barePicture');
      await Promise.all([ask(ada, 'endBare'), ask(ben, 'endBare')]);
      return times;
    };
    const ours = async () => {
      await Promise.all([ask(ada, 'expectCall'), ask(ben, 'expectCall')]);
      await button(ada, 'Call Ben').click();
      await button(ben, 'Accept').waitFor();
      await ben.waitForTimeout(RINGS_MS);
      await button(ben, 'Accept').click();
      const times = await timesOf(ada, ben, 'sound', 'picture');
      for (const page of [ben, ada]) await button(page, 'Hang up').click();
      await shown(ada, 'Ben').waitFor();
      return times;
    };

    const rounds: { readonly ours: Times; readonly bare: Times }[] = [];
    for (let round = 0; round < ROUNDS; round++) rounds.push({ bare: await bare(), ours: await ours() });
    return (['sound', 'picture'] as const).map((what) => {
      const [a, b] = [
        median(rounds.map(({ ours }) => ours[what])),
        median(rounds.map(({ bare }) => bare[what])),
      ];
      return {
        name: `call: the first ${what} after accepting`,
        ratio: a / b,
        limit: 1.5,
        measured: `${a.toFixed(0)} ms, two bare connections ${b.toFixed(0)} ms`,
      };
    });
  } finally {
    relay.close();
    await flow.server.close();
    await browser.close();
    app.remove();
  }
};
