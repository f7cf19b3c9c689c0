import type { Page } from 'playwright-core';
import { test as anyTime, expect, shown } from './harness';
import { button, openCompany, workday } from './steps';

// A Tuesday, so that what is set for Mondays lies ahead.
const test = anyTime.override('startsAt', Date.parse('2026-10-06T10:00:00Z'));

const sheet = (page: Page) => page.getByRole('dialog');
const nothingWaits = (page: Page) => shown(page, 'Nothing is waiting for you.').waitFor();
const choose = (page: Page, name: string) => page.getByRole('radio', { name, exact: true }).click();

test('a member asks for leave, the approver decides, and both still say so after a reload', async ({
  flow,
}) => {
  const ben = await flow.signedIn('ben');
  const ada = await flow.signedIn('ada');
  await openCompany(ben, 'My time');
  await openCompany(ada, 'Approvals');
  await nothingWaits(ada);

  await ben.getByText('You have ≈ 25 days left').waitFor();
  await button(ben, 'Ask for time off').click();
  await choose(ben, 'Holiday');
  const day = await workday(ben, 'Wed');
  await ben.getByText('This uses 8h').waitFor();
  await sheet(ben).getByRole('textbox').fill('My sister moves');
  await button(ben, 'Send request').click();
  await sheet(ben).waitFor({ state: 'detached' });
  await shown(ben, 'Pending').waitFor();

  await shown(ada, '“My sister moves”').waitFor();
  await shown(ada, day).waitFor();
  await ada.getByRole('textbox').fill('Good luck!');
  // The second click must find nothing to decide.
  await button(ada, 'Approve').dblclick();
  await nothingWaits(ada);
  await shown(ben, 'Approved').waitFor();

  await Promise.all([ben.reload(), ada.reload()]);
  await openCompany(ada, 'Approvals');
  await nothingWaits(ada);
  await openCompany(ben, 'My time');
  await shown(ben, 'Approved').waitFor();
  await ben.getByText('— “Good luck!”').first().waitFor();
  await button(ben, 'Cancel leave').click();
  await button(ben, 'Cancel this leave').click();
  await shown(ben, 'Withdrawn').waitFor();
});

test('a member moves an hour to another day, is sick, and says where they work', async ({ flow }) => {
  const ben = await flow.signedIn('ben');
  const ada = await flow.signedIn('ada');
  await openCompany(ben, 'My time');
  await openCompany(ada, 'Approvals');

  await button(ben, 'Ask for time off').click();
  await choose(ben, 'Shorter day');
  await workday(ben, 'Wed');
  await button(ben, 'Make it shorter').click();
  await shown(ben, '1h still to place.').waitFor();
  await button(ben, /^\+1h on /)
    .first()
    .click();
  await shown(ben, 'Balanced — 1h moved across 2 days.').waitFor();
  await button(ben, 'Send for approval').click();
  await sheet(ben).waitFor({ state: 'detached' });
  await ada.getByText('Hours change · 1h across 2 days').waitFor();
  await button(ada, 'Decline').click();
  await shown(ben, 'Declined').waitFor();

  await button(ben, 'Report sick').click();
  await button(ben, 'Report sick').click();
  await ben.getByText('You’re off sick since').waitFor();
  await button(ben, 'Back tomorrow').click();
  await ben.getByText('Off sick today').waitFor();

  await button(ben, 'Where I work').click();
  await choose(ben, 'Somewhere else');
  await ben.getByLabel('Place', { exact: true }).fill('On the ferry');
  await button(ben, 'Save').click();
  await sheet(ben).waitFor({ state: 'detached' });
  await button(ben, 'My usual week').click();
  await ben.getByRole('radiogroup', { name: 'Monday' }).getByRole('radio', { name: 'Quay office' }).click();
  await button(ben, 'Save').click();
  await sheet(ben).waitFor({ state: 'detached' });
  await button(ada, 'Close Approvals').click();
  await button(ada, 'My time').click();
  await ada.getByLabel('On the ferry').waitFor();
  await ada.getByRole('radio', { name: /^Mon/ }).first().click();
  await ada.getByLabel('Quay office · every Monday').first().waitFor();
  await ben.reload();
  await openCompany(ben, 'My time');
  await ben.getByText('Off sick today').waitFor();
  await ben.getByLabel('On the ferry').waitFor();
});

test('two approvers who decide at once end in one decision, and nobody can request leave without a connection', async ({
  flow,
}) => {
  const ben = await flow.signedIn('ben');
  const approvers = [await flow.signedIn('ada'), await flow.signedIn('cleo')] as const;
  for (const approver of approvers) await openCompany(approver, 'Approvals');
  await openCompany(ben, 'My time');
  await button(ben, 'Ask for time off').click();
  await choose(ben, 'Holiday');
  await workday(ben, 'Wed');
  await flow.outage(async () => {
    await ben.getByText('Waiting for the connection').first().waitFor();
    expect(await button(ben, 'Send request').isDisabled()).toBe(true);
  });
  await button(ben, 'Send request').click();
  await sheet(ben).waitFor({ state: 'detached' });

  for (const approver of approvers) await button(approver, 'Approve').waitFor();
  // The slower approver's button may be gone before the click.
  const decide = (approver: Page, decision: string) =>
    Promise.race([
      button(approver, decision)
        .click()
        .catch(() => {}),
      nothingWaits(approver),
    ]);
  const [ada, cleo] = approvers;
  await Promise.all([decide(ada, 'Approve'), decide(cleo, 'Decline')]);
  for (const approver of approvers) await nothingWaits(approver);
  await ben
    .getByText(/^(Approved|Declined)$/)
    .first()
    .waitFor();
});
