import type { Page } from 'playwright-core';
import { writeAsAi } from '../practice-server/ai/aiWriting';
import { findByEmail, handleOf } from '../practice-server/people/accounts';
import { expect, shown, test } from './harness';
import { button, tab } from './steps';

async function openAiAccess(page: Page) {
  await tab(page, 'You').click();
  await page.getByLabel('Search settings').fill('claude');
  await button(page, 'AI access').click();
}

const limit = (page: Page, name: string) => page.getByRole('switch', { name });

test('an AI gets a token that is shown once, obeys the limits set on the screen, and can be cut off', async ({
  flow,
}) => {
  const ben = handleOf(findByEmail(flow.server.world, 'ben@example.org')!);
  const refused = { expected: [/ERR_CONNECTION_REFUSED/] };
  const phone = await flow.signedIn('ada', refused);
  await openAiAccess(phone);
  await phone.getByLabel('AI token name').fill('Helper');
  await phone.getByRole('radio', { name: 'Custom' }).click();
  await phone.getByLabel('AI token name').press('Enter');
  await phone.getByText('“Helper” is ready').waitFor();
  const secret = await phone.getByTestId('ai-secret').innerText();
  const write = (text: string) => writeAsAi(secret, ben, text, flow.server.hub).outcome;
  expect(write('Lunch?')).toBe('held');

  await button(phone, 'Done').click();
  await shown(phone, 'What it can see').waitFor();
  expect(await phone.content()).not.toContain(secret);
  await phone.getByText(/^Asked to message Ben/).waitFor();

  const laptop = await flow.signedIn('ada', refused);
  await openAiAccess(laptop);
  await button(laptop, 'Open the settings of Helper').click();
  await Promise.all([
    limit(phone, 'Send direct messages').click(),
    // Clicks on one page share its pointer, so these two come one after the other.
    limit(laptop, 'Ask me first')
      .click()
      .then(() => limit(laptop, 'Set your status').click()),
  ]);
  for (const page of [phone, laptop]) {
    await page.locator('[role=switch][aria-label="Send direct messages"][aria-checked=false]').waitFor();
    await page.locator('[role=switch][aria-label="Ask me first"][aria-checked=true]').waitFor();
    await page.locator('[role=switch][aria-label="Set your status"][aria-checked=true]').waitFor();
  }
  expect(write('Dinner?')).toBe('refused');
  await limit(laptop, 'Send direct messages').click();
  await limit(phone, 'Send direct messages').and(phone.locator('[aria-checked=true]')).waitFor();
  expect(write('Dinner?')).toBe('drafted');

  await flow.outage(async () => {
    await limit(phone, 'Who’s online').click();
    await phone.getByText(/^This change hasn’t reached the server/).waitFor();
    await button(phone, 'Revoke “Helper”').click();
    await button(phone, 'Revoke').last().click();
    await phone.getByText('Not revoked yet: no connection').first().waitFor();
  });
  await shown(laptop, 'No AI tool can send messages for you.').waitFor();
  await shown(phone, 'No AI tool can send messages for you.').waitFor();
  expect(write('Breakfast?')).toBe('refused');
});
