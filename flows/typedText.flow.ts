import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { findChromium } from '../scripts/chromium';
import { expect, signIn, test } from './harness';
import { button, field, open } from './steps';

/** Whether this word can be read in the files from which the browser opens its windows again after a crash. */
const isWritten = (profile: string, word: string): boolean => {
  const dir = join(profile, 'Default/Sessions');
  return readdirSync(dir).some((name) => readFileSync(join(dir, name)).includes(word, 0, 'utf16le'));
};

test('what is typed and not sent yet is not written to the disk by the browser', async ({ flow }) => {
  const profile = mkdtempSync(join(tmpdir(), 'rozerivu-profile-'));
  const context = await chromium.launchPersistentContext(profile, { executablePath: findChromium() });
  try {
    const page = context.pages()[0]!;
    await page.goto(flow.address);
    await signIn(page, 'ada@example.org');
    await button(page, 'Continue').click();
    await open(page, 'Ben');
    await field(page).fill('confidential');
    // Another field shows when the browser has written what stands in the page. It may wait for a further change.
    await page.evaluate(() => document.body.append(document.createElement('textarea')));
    const changeAndLook = async () => {
      await page.locator('body > textarea').pressSequentially('ordinary ');
      return isWritten(profile, 'ordinary');
    };
    await expect.poll(changeAndLook, { interval: 2000, timeout: 60_000 }).toBe(true);
    expect(await field(page).inputValue()).toBe('confidential');
    expect(isWritten(profile, 'confidential')).toBe(false);
  } finally {
    await context.close();
    rmSync(profile, { recursive: true, force: true });
  }
});
