import { expect, test, vi } from 'vitest';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { createLimitsLines } from './limitsLines';

const KEY = 'rozerivu.secretLimitsLineDismissed.v2';

test('a closed notice stays closed, whether it was closed before or after the stored ones were read', async () => {
  const secure = createFakeSecureStore({ [KEY]: JSON.stringify({ ana: ['ben', 7], odd: 'text' }) });
  const lines = createLimitsLines(secure);
  expect(lines.isShown('ana', 'cleo')).toBe(false);
  lines.dismiss('ana', 'dan');
  await lines.load();
  const shown = ['ben', 'cleo', 'dan'].map((key) => lines.isShown('ana', key));
  expect(shown).toEqual([false, true, false]);
  await vi.waitFor(async () => expect(JSON.parse((await secure.get(KEY))!)).toEqual({ ana: ['ben', 'dan'] }));
  for (let i = 0; i < 200; i++) lines.dismiss('ana', `friend ${i}`);
  expect([lines.isShown('ana', 'dan'), lines.isShown('ana', 'friend 0')]).toEqual([true, false]);
});

test('a newer change of keys shows its own notice, and signing out forgets closed ones, even while they are being read', async () => {
  const secure = createFakeSecureStore({ [KEY]: JSON.stringify({ ana: ['ben', 'ben#vouched:A:1'] }) });
  const lines = createLimitsLines(secure);
  await lines.load();
  lines.dismiss('ana', 'ben#vouched:B:2');
  const shown = ['ben', 'ben#vouched:A:1', 'ben#vouched:B:2'].map((key) => lines.isShown('ana', key));
  expect(shown).toEqual([false, true, false]);

  const again = createLimitsLines(secure);
  const loading = again.load();
  again.clear();
  await loading;
  expect(again.isShown('ana', 'ben')).toBe(true);
  await vi.waitFor(async () => expect(await secure.get(KEY)).toBeNull());
});
