import { systemClock } from '../src/platform/clock';
import { write } from '../src/secretchat/vault/doubles/messages';
import { createPhones } from '../src/secretchat/vault/doubles/phones';
import { accountKey, pinKey } from '../src/secretchat/vault/storeKeys';
import type { Friend } from '../src/vocabulary/people/people';
import type { Bench } from './measure';
import { median, tasksOf, withBenchPage } from './page';
import type { SecretThreadBench, SecretThreadSample } from './secretThreadPage';

const MESSAGES = 1000;
const ROUNDS = 7;
const WHOLE_MAX = 1.3;
const STALL_MAX_MS = 50;

/** A long secret conversation, with all that one of its phones needs to read it. */
async function sampleThread(): Promise<SecretThreadSample> {
  const phones = createPhones(systemClock);
  const [ana, ben] = [phones.phone('ana'), phones.phone('ben')];
  for (const one of [ana, ben]) {
    await one.setUp();
    await one.publish(await one.vault.upgradeV2(one.userId));
  }
  await ana.follow('ben');
  await ben.follow('ana');
  const { sdId } = (await ana.vault.messageContext('ana', 'ben'))!;
  const begin = Date.now() - MESSAGES * 1000;
  const messages: object[] = [];
  for (let i = 1; i <= MESSAGES; i++) {
    const [from, to] = i % 3 === 0 ? [ana, 'ben'] : [ben, 'ana'];
    const at = begin + i * 1000;
    const { header, ct, sig, wraps, hkWraps } = await write(from, to, `Message ${i}: see you at ten`, at);
    const wrap = wraps.find((one) => one.sdId === sdId)?.wrap;
    const own = hkWraps.filter(({ userId }) => userId === 'ana');
    const envelope = { header, ct, sig, wrap, hkWraps: own };
    messages.push({ id: `m${i}`, fromUserId: from.userId, toUserId: to, ts: at, body: '', envelope });
  }
  const stored: [string, string][] = [];
  for (const key of [accountKey('ana'), pinKey('ana', 'ben')])
    stored.push([key, (await ana.store.get(key))!]);
  const head = async (one: typeof ana) => {
    const { aikPub, epoch } = (await one.vault.ownHead(one.userId))!;
    const page = ana.pageOf(one.userId, { aikPub, sinceEpoch: epoch });
    return { ...page, type: 'secret-roster' };
  };
  return {
    userId: 'ana',
    sessionId: ana.line.sessionId,
    friend: { userId: 'ben', username: 'ben', displayName: 'Ben', status: 'online' } as Friend,
    stored,
    answers: {
      ana: await head(ana),
      ben: await head(ben),
      'secret-status-req': { type: 'secret-status', hasIdentity: true, devices: [] },
      'secret-device-claim': { type: 'secret-claimed' },
      'secret-backfill-page-req': { type: 'secret-backfill-page', rows: [] },
      'dm-history-req': { type: 'dm-history', secret: true, withUserId: 'ben', messages, hasMore: false },
    },
    count: MESSAGES,
  };
}

const sum = (values: readonly number[]) => values.reduce((all, value) => all + value, 0);

/** Opens a long secret conversation on its screen, until every message can be read. */
export const secretThread: Bench = async () => {
  const sample = await sampleThread();
  return withBenchPage({ name: 'secretThread', ready: 'secretThreadBench' }, async (browser, page) => {
    const inPage = <T>(run: (bench: SecretThreadBench, sample: SecretThreadSample) => Promise<T>) =>
      page.evaluate(`(${run})(secretThreadBench, secretThreadSample)`) as Promise<T>;
    await page.evaluate((given) => Object.assign(globalThis, { secretThreadSample: given }), sample);
    await inPage((bench, given) => bench.store(given));
    const rounds: { whole: number; bare: number; longest: number; seen: number }[] = [];
    // The first rounds only warm up.
    for (let round = -2; round < ROUNDS; round++) {
      await inPage((bench, given) => bench.signIn(given));
      let seen = 0;
      const opening = await tasksOf(browser, page, async () => {
        seen = await inPage((bench, given) => bench.open(given));
      });
      const curves = await tasksOf(browser, page, () => inPage((bench, { count }) => bench.bare(count)));
      if (round < 0) continue;
      rounds.push({ whole: sum(opening), bare: sum(curves), longest: Math.max(...opening), seen });
    }
    // The quickest round counts: whatever else the machine does can only make a round slower.
    const whole = Math.min(...rounds.map((round) => round.whole));
    const bare = Math.min(...rounds.map((round) => round.bare));
    const longest = median(rounds.map((round) => round.longest));
    const seen = median(rounds.map((round) => round.seen));
    return [
      {
        name: `A thread of ${MESSAGES} secret messages: against the bare curve operations of opening each`,
        ratio: whole / bare,
        limit: WHOLE_MAX,
        measured: `${whole.toFixed(0)} ms against ${bare.toFixed(0)} ms`,
      },
      {
        name: `A thread of ${MESSAGES} secret messages: the longest that it holds the page up, against ${STALL_MAX_MS} ms`,
        ratio: longest / STALL_MAX_MS,
        limit: 1,
        measured: `${longest.toFixed(0)} ms; what is on the screen can be read after ${seen.toFixed(0)} ms`,
      },
    ];
  });
};
