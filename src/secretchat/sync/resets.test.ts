import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import { checkPendingReset, type KeptVeto, type SecretHttpPost, Vetoes, vetoReset } from './resets';

const vault = {
  vetoSig: async () => 'sig',
  resetCheckSig: async (_userId: string, at: number) => ({ aikPub: 'aik', sig: `${at}` }),
};

/** A server that gives these responses in turn, and repeats the last one. */
function server(...answers: readonly (readonly [status: number, body?: object])[]) {
  const asked: { readonly at: number; readonly body: object }[] = [];
  const clock = createFakeClock();
  const httpPost: SecretHttpPost = async (_path, body) => {
    const [status, answer = null] = answers[Math.min(asked.length, answers.length - 1)]!;
    asked.push({ at: clock.monotonic(), body });
    return { status, body: answer };
  };
  return { asked, clock, httpPost, vault };
}

const veto = async (given: ReturnType<typeof server>, landsAt: number, ms: number) => {
  let stopped: boolean | undefined;
  void vetoReset(given, 'ada', 'r1', landsAt).then((it) => {
    stopped = it;
  });
  await given.clock.advance(ms);
  return stopped;
};

test('a veto is tried for as long as it can matter', async () => {
  const busy = server([0], [429], [503], [200, { ok: true }]);
  expect(await veto(busy, busy.clock.now() + DAY_MS, 60_000)).toBe(true);
  expect(busy.asked.map(({ at }) => at)).toEqual([0, 5000, 35_000, 40_000]);
  const final = server([404]);
  expect(await veto(final, final.clock.now() + DAY_MS, 0)).toBe(false);
  const late = server([0]);
  expect(await veto(late, late.clock.now() - 2 * DAY_MS, 10_000)).toBe(false);
  expect(late.asked).toHaveLength(1);
  const odd = server([200, { ok: true }]);
  expect(await veto(odd, 0.5, 0)).toBe(false);
  expect(odd.asked).toEqual([]);
});

test('a veto outlasts the app and stays with its server', async () => {
  const { clock } = server([0]);
  let kept: readonly KeptVeto[] = [];
  const urls: string[] = [];
  let isUp = false;
  const parts = (serverUrl: string) => ({
    vault,
    clock,
    serverUrl: () => serverUrl,
    postTo: (url: string) => async () => {
      urls.push(url);
      return isUp ? { status: 200, body: { ok: true } } : { status: 0, body: null };
    },
    vetoes: {
      load: async () => kept,
      save: async (vetoes: readonly KeptVeto[]) => {
        kept = vetoes;
      },
    },
  });
  void new Vetoes(parts('wss://one')).veto('ada', 'r1', clock.now() + DAY_MS);
  await clock.advance(1000);
  expect(kept).toMatchObject([{ resetId: 'r1', serverUrl: 'wss://one' }]);
  isUp = true;
  const again = new Vetoes(parts('wss://two'));
  await again.resume();
  await clock.advance(1000);
  expect(new Set(urls)).toEqual(new Set(['wss://one']));
  expect([kept, again.isRunning('r1')]).toEqual([[], false]);
});

test('a check for a pending reset is signed for the server’s time', async () => {
  const waits = { ok: true, pending: { resetId: 'r1', landsAt: 9 } };
  const ahead = server([200, { ok: false, serverTime: 77 }], [200, waits]);
  expect(await checkPendingReset(ahead, 'ada')).toEqual({ kind: 'pending', resetId: 'r1', landsAt: 9 });
  expect(ahead.asked[1]!.body).toMatchObject({ ts: 77, sig: '77' });
  const renewed = server([200, { ok: false, serverTime: 77 }]);
  expect(await checkPendingReset(renewed, 'ada')).toEqual({ kind: 'unsignable' });
  const busy = server([200, { ok: false, serverTime: 77 }], [503, { ok: false }]);
  expect(await checkPendingReset(busy, 'ada')).toEqual({ kind: 'unknown' });
  expect(await checkPendingReset(server([200, { ok: true }]), 'ada')).toEqual({ kind: 'none' });
  const elsewhere = server([403]);
  expect(await checkPendingReset(elsewhere, 'ada')).toEqual({ kind: 'unknown' });
  expect(elsewhere.asked).toHaveLength(1);
  const unsignable = { ...server([200]), vault: { ...vault, resetCheckSig: async () => null } };
  expect(await checkPendingReset(unsignable, 'ada')).toEqual({ kind: 'unsignable' });
});
