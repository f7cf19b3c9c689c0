import type { Page } from 'playwright-core';
import { expect, shown, test } from './harness';
import { answer, back, button, open, tab } from './steps';

const outage = { expected: [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/] };

/** Searches the settings and opens a row of the results. */
async function find(page: Page, query: string, row: string): Promise<void> {
  await tab(page, 'You').click();
  await page.getByPlaceholder('Search settings').fill(query);
  await button(page, row).click();
}

test('changes to status, name and read receipts show at once, for friends and on the person’s other device', async ({
  flow,
}) => {
  const phone = await flow.signedIn('ada');
  const tablet = await flow.signedIn('ada');
  const ben = await flow.signedIn('ben');
  await tab(ben, 'Friends').click();

  await find(phone, 'mood', 'Set a custom status');
  await phone.getByLabel('Status text').fill('On the lake');
  await button(phone, 'Save').click();
  await shown(ben, 'On the lake').waitFor();

  await find(phone, 'rename', 'Display name and number');
  // Waits for the next screen: the row that led to it has the same name and is still there beneath.
  await phone.getByText(/^Square-cropped and shrunk/).waitFor();
  await button(phone, 'Display name and number').last().click();
  await phone.getByLabel('Display name', { exact: true }).fill('Ada Lovelace');
  await button(phone, 'Save').click();
  await button(phone, 'Change name').click();
  await phone.getByText(/^You are Ada Lovelace#/).waitFor();
  await shown(ben, 'Ada Lovelace').waitFor();
  await back(phone);

  await find(tablet, 'seen read', 'Send read receipts');
  const receipts = (page: Page) => page.getByRole('switch', { name: 'Send read receipts' });
  expect(await receipts(tablet).getAttribute('aria-checked')).toBe('true');
  await find(phone, 'seen read', 'Send read receipts');
  await receipts(phone).click();
  await receipts(tablet).and(tablet.locator('[aria-checked=false]')).waitFor();
});

test('a lost phone is signed out from another one, or the person reads that it wasn’t', async ({ flow }) => {
  const phone = await flow.signedIn('ada', outage);
  const lost = await flow.signedIn('ada', outage);
  const signOut = async () => {
    await button(phone, /^Sign out Chrom/).click();
    await answer(phone, 'Sign out').click();
  };
  await find(phone, 'logins', 'Signed-in devices');
  await flow.outage(async () => {
    await signOut();
    await shown(phone, 'Couldn’t sign it out.').waitFor();
    await button(phone, 'OK').click();
  });
  await signOut();
  await button(lost, 'Sign in').waitFor();
  await shown(phone, 'You’re not signed in anywhere else.').waitFor();

  const others = [await flow.signedIn('ada'), await flow.signedIn('ada')];
  await button(phone, 'Sign out everywhere else').click();
  await button(phone, 'Sign them out').click();
  for (const other of others) await shown(other, 'This device was signed out.').waitFor();
});

test('a tab that is opened again keeps its scroll position and unsent texts, and nothing else', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  await tab(ada, 'You').click();
  const search = ada.getByPlaceholder('Search settings');
  await search.fill('read receipts');
  await shown(ada, 'Results').waitFor();
  await tab(ada, 'Friends').click();
  await button(ada, 'Add a friend').click();
  const handle = ada.getByRole('textbox', { name: 'Add a friend by their handle' });
  await handle.waitFor();

  await tab(ada, 'You').click();
  await shown(ada, 'Status').waitFor();
  expect(await search.inputValue()).toBe('');
  await ada.setViewportSize({ width: 412, height: 500 });
  await button(ada, /^Privacy/).click();
  await back(ada);
  const signOut = button(ada, 'Sign out');
  await signOut.scrollIntoViewIfNeeded();
  const { y } = (await signOut.boundingBox())!;
  await tab(ada, 'Home').click();
  await tab(ada, 'You').click();
  await expect.poll(async () => (await signOut.boundingBox())?.y).toBe(y);
  await tab(ada, 'Friends').click();
  await button(ada, 'Add a friend').click();
  await handle.fill('Dora#');
  await tab(ada, 'Messages').click();
  await open(ada, 'Ben');
  await back(ada);
  await tab(ada, 'Friends').click();
  expect(await handle.inputValue()).toBe('Dora#');
  await button(ada, 'Close add friend').click();
  await button(ada, 'Add a friend').click();
  expect(await handle.inputValue()).toBe('');
});

test('a form that was closed with the back button still holds its text', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  await open(ada, 'Ben');
  const report = ada.getByRole('textbox', { name: 'Report reason' });
  const startReport = () => button(ada, 'Report Ben').click();
  await button(ada, "View Ben's profile").click();
  await startReport();
  await report.fill('He sells tickets that don’t exist');
  await ada.goBack();
  await report.waitFor({ state: 'detached' });
  await startReport();
  expect(await report.inputValue()).toBe('He sells tickets that don’t exist');
});

test('with nothing open one press of back leaves the app, also after a reload', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  await open(ada, 'Ben');
  await back(ada);
  await ada.reload();
  await ada.getByRole('tablist').waitFor();
  await ada.goBack();
  await expect.poll(() => ada.url()).toBe('about:blank');
});
