import type { Page } from 'playwright-core';
import { communitiesIn } from '../practice-server/communities/communityRecords';
import { timeOf } from '../practice-server/time/companyTime';
import { NO_ANSWER } from '../src/time/inFlight';
import { MINUTE_MS } from '../src/vocabulary/dates/calendar';
import { test as anyTime, expect, type Flow, shown } from './harness';
import { accountOf, button, openCompany } from './steps';

const test = anyTime.override('startsAt', Date.parse('2026-12-31T23:50:00+01:00'));

const sheet = (page: Page) => page.getByRole('dialog');

/** Gives a member Monday's hours on every day, so that leave on a Sunday with a clock change costs hours, too. */
function workEveryDay({ server }: Flow, userId: string): void {
  for (const company of communitiesIn(server.world).values()) {
    const { schedules } = timeOf(company);
    const always = schedules.get(userId)?.map((s) => ({ ...s, blocks: s.blocks.map(() => s.blocks[1]!) }));
    if (always) schedules.set(userId, always);
  }
}

async function askHoliday(page: Page): Promise<void> {
  await button(page, 'Ask for time off').click();
  await page.getByRole('radio', { name: 'Holiday', exact: true }).click();
}

test('the year turns while a member looks at their time and an approver is far away', async ({ flow }) => {
  workEveryDay(flow, accountOf(flow, 'Ben').id);
  const ben = await flow.signedIn('ben', { zone: 'Europe/Amsterdam' });
  const ada = await flow.signedIn('ada', { zone: 'Pacific/Honolulu' });
  await openCompany(ben, 'My time');
  await openCompany(ada, 'Approvals');
  await ben.getByRole('radio', { name: 'Thu 31 Dec' }).waitFor();
  await ben.getByText('You have ≈ 35 days left  200h').waitFor();

  await askHoliday(ben);
  await button(ben, 'Thu 31 Dec').click();
  await button(ben, 'Sat, 2 Jan 2027').click();
  await ben.getByText('This uses 16h — charged to 2026 and 2027’s leave').waitFor();
  await button(ben, 'Send request').click();
  await sheet(ben).waitFor({ state: 'detached' });
  await shown(ada, 'Thu 31 Dec – Sat, 2 Jan 2027').waitFor();
  await ada.getByText('Balance after this request: 192h (2026), 192h (2027)').waitFor();

  await flow.passTime(15 * MINUTE_MS);
  await ben.getByRole('radio', { name: 'Fri 1 Jan' }).waitFor();
  await ben.getByRole('radio', { name: 'Thu, 31 Dec 2026' }).waitFor({ state: 'detached' });
  await shown(ben, '200h carried from 2026').waitFor();
  await ben.getByText('You have ≈ 70 days left  400h').waitFor();
  await button(ada, 'Approve').click();
  await shown(ben, 'Approved').waitFor();
  await shown(ben, '192h carried from 2026').waitFor();
  await ben.getByText('You have ≈ 67.2 days left  384h').waitFor();

  // The clocks go forward on 28 March, a Sunday.
  await askHoliday(ben);
  for (let month = 1; month < 3; month++) await button(ben, 'Next month').click();
  await button(ben, 'Sun 28 Mar').click();
  await ben.getByText('This uses 8h → 376h left').waitFor();
});

test('a decision without an answer is reported as lost, and can be sent again with its comment', async ({
  flow,
}) => {
  workEveryDay(flow, accountOf(flow, 'Ben').id);
  const ben = await flow.signedIn('ben');
  const ada = await flow.signedIn('ada');
  await openCompany(ben, 'My time');
  await openCompany(ada, 'Approvals');
  await askHoliday(ben);
  await button(ben, 'Thu 31 Dec').click();
  await button(ben, 'Send request').click();
  await ada.getByRole('textbox').fill('Good luck!');
  flow.server.mischief.ignore('leave-request-decide');
  await button(ada, 'Approve').click();
  await expect.poll(() => button(ada, 'Approve').isDisabled()).toBe(true);
  await flow.passTime(10_000);
  await ada.getByText(NO_ANSWER).first().waitFor();
  await button(ada, 'Approve').click();
  await ben.getByText('— “Good luck!”').first().waitFor();
});
