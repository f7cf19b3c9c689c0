import { expect, test } from 'vitest';
import { createMemoryStore } from './secureStore';
import { createToldNews } from './toldNews';

function setUp() {
  const store = createMemoryStore();
  const clock = { at: 0 };
  const of = (teller: 'page' | 'worker') => createToldNews(store, teller, () => clock.at);
  return { store, clock, page: of('page'), worker: of('worker') };
}

test('page and worker tell of each piece of news once, whichever hears of it first', async () => {
  const { page, worker } = setUp();
  const both = await Promise.all([page.claim('Ben: Hi'), worker.claim('Ben: Hi')]);
  expect(both.filter(Boolean)).toHaveLength(1);
  // The same words again are new.
  expect([await worker.claim('Ben: Hi'), await worker.claim('Ben: Hi')]).toEqual([true, true]);
  expect([await page.claim('Ben: Hi'), await page.claim('Ben: Hi')]).toEqual([false, false]);
  expect(await page.claim('Ben: Hi')).toBe(true);
});

test('news is told rather twice than never: long after the other one, or when nothing can be stored', async () => {
  const { store, clock, page, worker } = setUp();
  await page.claim('Ben: Hi');
  clock.at = 3_600_000;
  expect(await worker.claim('Ben: Hi')).toBe(true);
  store.get = () => Promise.reject(new Error('broken'));
  expect(await page.claim('Ben: Hi')).toBe(true);
});
