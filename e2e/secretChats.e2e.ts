import type { Page } from 'playwright-core';
import { expect, shown, test } from './harness';
import { back, button, open, say, tab } from './steps';

async function openSecretChats(page: Page): Promise<void> {
  await tab(page, 'You').click();
  await page.getByPlaceholder('Search settings').fill('secret chats');
  await button(page, 'Secret chats').click();
}

test('a second device joins by a code, and a recovery key brings the secret chats back on an empty one', async ({
  flow,
}) => {
  const phone = await flow.signedIn('ada');
  await openSecretChats(phone);
  await button(phone, 'Set up').click();
  await button(phone, 'Set up').nth(1).click();
  await shown(phone, 'This phone can now read your secret chats.').waitFor();

  const tablet = await flow.signedIn('ada');
  await openSecretChats(tablet);
  await button(tablet, 'Show a code').click();
  const code = await tablet.getByText(/^\w{4}(-\w{4}){3}$/).innerText();
  if (await button(phone, 'Not now').count()) await button(phone, 'Not now').click();
  await button(phone, 'Type its code').click();
  await phone.getByLabel('Approval code', { exact: true }).fill(code);
  await button(phone, 'Approve').last().click();
  await phone.getByText(/^Let ".*" read your secret chats\?$/).waitFor();
  await button(phone, 'Approve').last().click();
  await button(tablet, 'Finish').click();
  await shown(phone, 'Approved. It can now read your secret chats.').waitFor();
  await shown(tablet, 'This device can now read your secret chats.').waitFor();
  await button(phone, 'Done').click();

  await button(phone, 'Save a recovery key').click();
  const groups = phone.getByLabel(/^\w{4}(-\w{4}){6}$/);
  const key = (await groups.getAttribute('aria-label')) ?? '';
  await button(phone, 'I saved it').click();
  await button(phone, 'Save it').click();
  await shown(phone, 'Your recovery key is saved.').waitFor();

  const empty = await flow.signedIn('ada');
  await openSecretChats(empty);
  await button(empty, 'Restore with recovery key').click();
  await empty.getByLabel('Recovery key', { exact: true }).fill(key.toLowerCase());
  await button(empty, 'Restore').last().click();
  await empty.getByText(/This uses your recovery key/).waitFor();
  await button(empty, 'Restore').last().click();
  await button(empty, 'Remove them').click();
  await shown(empty, 'Your secret chats are restored.').waitFor();
  // The lost one is off the list, and knows it.
  await button(phone, 'Remove this phone…').waitFor({ state: 'detached' });
});

/** Sets secret chats up on the account's first device. */
async function setUp(page: Page): Promise<void> {
  await openSecretChats(page);
  await button(page, 'Set up').click();
  await button(page, 'Set up').nth(1).click();
  await shown(page, 'This phone can now read your secret chats.').waitFor();
  await back(page);
  await tab(page, 'Messages').click();
}

test('two people write in secret, and read the same after a new start', async ({ flow }) => {
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  await setUp(ada);
  await setUp(ben);
  await open(ada, 'Ben');
  await button(ada, 'More for Ben').click();
  await button(ada, 'Start a secret chat').click();
  await say(ada, 'the code is 4711');
  await open(ben, 'Ada Secret chat');
  await shown(ben, 'the code is 4711').waitFor();
  await say(ben, 'which door?');
  await shown(ada, 'which door?').waitFor();
  await ada.reload();
  await open(ada, 'Ben Secret chat');
  await shown(ada, 'which door?').waitFor();
  await shown(ada, 'the code is 4711').waitFor();
});

test('a reset that somebody else asks for is stopped, and the keys leave the phone with the account', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  await setUp(ada);
  const thief = await flow.signedIn('ada');
  await openSecretChats(thief);
  await button(thief, 'Start fresh…').click();
  await button(thief, 'Start fresh').click();
  await thief.getByText(/^Requested\. Takes effect in/).waitFor();
  await button(ada, 'Stop this reset').click();
  await ada.getByText(/^Cancelled\. Change your password/).waitFor();
  await button(ada, 'OK').click();
  await thief.getByText(/^Your request to start fresh/).waitFor({ state: 'detached' });

  await tab(ada, 'You').click();
  await button(ada, 'Sign out').click();
  await button(ada, 'Sign out').last().click();
  await button(ada, 'Remove them').click();
  await shown(ada, 'Signing out…').waitFor();
  await button(ada, 'Remove').click();
  await button(ada, 'Sign in').waitFor();
});

test('a friend is verified by comparing numbers, which are the same on both phones', async ({ flow }) => {
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  await setUp(ada);
  await setUp(ben);
  const numbers = [];
  for (const [page, friend] of [
    [ada, 'Ben'],
    [ben, 'Ada'],
  ] as const) {
    await open(page, friend);
    await shown(page, friend).click();
    await button(page, 'Verify in person…').click();
    await button(page, 'Compare numbers instead…').click();
    numbers.push(await page.getByText(/Only continue if you compared/).innerText());
    await button(page, 'Verified').click();
    await shown(page, 'Safety number verified').waitFor();
  }
  expect(numbers[0]).toMatch(/\d{5}/);
  expect(numbers[1]).toBe(numbers[0]);
  await button(ada, 'Start a secret chat').click();
  await say(ada, 'it is you');
  await shown(ada, 'it is you').waitFor();
});
