import { expect, test } from 'vitest';
import { callInPage } from './callInPage';

test('the service worker hears of a call in the page, and of its end', async () => {
  for (const runs of [true, false, true, false]) {
    callInPage.set(runs);
    await expect.poll(callInPage.get).toBe(runs);
  }
});
