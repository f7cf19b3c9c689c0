import type { Page } from 'playwright-core';
import { dayKey, shiftDay, weekdayOfDay } from '../src/vocabulary/dates/calendar';
import { expect, shown, test } from './harness';
import { button, open, tab } from './steps';

async function enterCompany(page: Page, screen: 'My time' | 'Approvals'): Promise<void> {
  await tab(page, 'Home').click();
  await tab(page, 'Harbour Works').click();
  await open(page, screen);
}

/** Waits for words in the middle of a line. */
const says = (page: Page, words: string) => page.getByText(words).first().waitFor();

const today = dayKey(Date.now());
/** Next week’s Tuesday or later, on which nobody is free anyway. */
const workday = Array.from({ length: 14 }, (_, i) => shiftDay(today, 7 + i)).find(
  (day) => weekdayOfDay(day) === 2 && !day.endsWith('-01-01') && !day.includes('-12-2'),
)!;
const cell = (day: string) => {
  const [year, month, date] = day.split('-').map(Number) as [number, number, number];
  const label = new Date(year, month - 1, date).toLocaleDateString('en-GB', {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
  });
  return new RegExp(`^${label.replace(/,? /g, ',? ')}( \\d+)?$`);
};

test('a member asks for a day off, the approver grants it, and both screens say so after a reload too', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  const cleo = await flow.signedIn('cleo');
  await enterCompany(cleo, 'Approvals');
  await shown(cleo, 'Nothing is waiting for you.').waitFor();

  await enterCompany(ada, 'My time');
  await button(ada, 'Ask for time off').click();
  await ada.getByRole('radio', { name: 'Holiday' }).click();
  if (today.slice(0, 7) !== workday.slice(0, 7)) await button(ada, 'Next month').click();
  await button(ada, cell(workday)).click();
  await says(ada, 'This uses');
  await button(ada, 'Send request').click();
  await shown(ada, 'Holiday · 1 day · 8h').waitFor();
  await shown(ada, 'Pending').waitFor();

  await says(cleo, '8h across 1 day');
  await button(cleo, 'Approve').click();
  await shown(cleo, 'Nothing is waiting for you.').waitFor();
  await shown(ada, 'Approved').first().waitFor();
  await ada.reload();
  await enterCompany(ada, 'My time');
  await shown(ada, 'Holiday · 1 day · 8h').waitFor();
  await button(ada, 'Cancel leave').click();
  await button(ada, 'Cancel this leave').click();
  await shown(ada, 'You cancelled this').waitFor();
});

test('where somebody works reaches their colleagues, and a sick report ends with the word that one is back', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  const cleo = await flow.signedIn('cleo');
  await enterCompany(cleo, 'My time');
  await enterCompany(ada, 'My time');
  await button(ada, 'Where I work').click();
  await ada.getByRole('radio', { name: 'Somewhere else' }).click();
  await ada.getByLabel('Place', { exact: true }).fill('Cape Town');
  await button(ada, 'Save').click();
  await button(ada, 'Save').waitFor({ state: 'hidden' });
  await says(cleo, 'Cape Town');

  await button(ada, 'Report sick').click();
  await button(ada, 'Report sick').click();
  await says(ada, 'You’re off sick since');
  await button(ada, 'Back tomorrow').click();
  await says(ada, 'Off sick today');
  expect(flow.problems).toEqual([]);
});
