import type { Page } from 'playwright-core';
import { buildLinkQrPayload } from '../src/e2e/devices/linkQr';
import { holdUpCode, holdUpPhone } from './camera';
import { startComputer } from './computer';
import { expect, type Flow, shown, test } from './harness';
import { accountOf, act, back, button, field, open, say, tab } from './steps';

const code = (page: Page, name: string) => page.getByRole('img', { name, exact: true });

async function openSecretChats(page: Page): Promise<void> {
  await tab(page, 'You').click();
  await page.getByPlaceholder('Search settings').fill('secret chats');
  await button(page, 'Secret chats').click();
}

async function becomeFirst(page: Page): Promise<void> {
  await button(page, 'Set up').click();
  await shown(page, 'Set up secret chats on this phone?').waitFor();
  await button(page, 'Set up').last().click();
  await shown(page, 'This phone can now read your secret chats.').waitFor();
}

test('a second device joins by a typed code, and a scanned recovery key brings the secret chats back on an empty one', async ({
  flow,
}) => {
  const phone = await flow.signedIn('ada');
  await openSecretChats(phone);
  await becomeFirst(phone);

  const tablet = await flow.signedIn('ada');
  await openSecretChats(tablet);
  await button(tablet, 'Show a code').click();
  const typed = await tablet.getByText(/^\w{4}(-\w{4}){3}$/).innerText();
  await button(phone, 'Not now').click();
  await button(phone, 'Type its code').click();
  await phone.getByLabel('Approval code', { exact: true }).fill(typed);
  await button(phone, 'Approve').last().click();
  await phone.getByText(/^Let ".*" read your secret chats\?$/).waitFor();
  await button(phone, 'Approve').last().click();
  await button(tablet, 'Finish').click();
  await shown(phone, 'Approved. It can now read your secret chats.').waitFor();
  await shown(tablet, 'This device can now read your secret chats.').waitFor();
  await button(phone, 'Done').click();

  const empty = await flow.signedIn('ada');
  const save = button(phone, 'Save a recovery key');
  await save.click();
  await code(phone, 'Your recovery key as a QR code').waitFor();
  await phone.keyboard.press('Escape');
  await expect.poll(() => save.evaluate((it) => it === document.activeElement)).toBe(true);
  await save.click();
  await holdUpPhone(empty, code(phone, 'Your recovery key as a QR code'));
  await button(phone, 'I saved it').click();
  await button(phone, 'Save it').click();
  await shown(phone, 'Your recovery key is saved.').waitFor();

  await openSecretChats(empty);
  await button(empty, 'Restore with recovery key').click();
  await button(empty, 'Scan its code').click();
  await empty.getByText(/This uses your recovery key/).waitFor();
  await button(empty, 'Restore').last().click();
  await button(empty, 'Remove them').click();
  await shown(empty, 'Your secret chats are restored.').waitFor();
  // The restore has removed the old phone from the account's devices, and that phone shows it.
  await button(phone, 'Remove this phone…').waitFor({ state: 'detached' });
});

/** Sets secret chats up on the account's first device. */
async function setUp(page: Page): Promise<void> {
  await openSecretChats(page);
  await becomeFirst(page);
  await back(page);
  await tab(page, 'Messages').click();
}

/** Signs Ada and Ben in, and opens a secret chat between them on Ada's phone. */
async function startSecretChat(flow: Flow) {
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  await setUp(ada);
  await setUp(ben);
  await open(ada, 'Ben');
  await button(ada, 'More for Ben').click();
  await button(ada, 'Start a secret chat').click();
  return { ada, ben };
}

test('two people write in secret, and read the same after a new start and on a phone that joins by a scanned code', async ({
  flow,
}) => {
  const { ada, ben } = await startSecretChat(flow);
  const readsAll = async (page: Page) => {
    await open(page, 'Ben Secret chat');
    for (const text of ['the code is 4711', 'which door?']) await shown(page, text).waitFor();
  };
  await say(ada, 'the code is 4711');
  await open(ben, 'Ada Secret chat');
  await shown(ben, 'the code is 4711').waitFor();
  await say(ben, 'which door?');
  await shown(ada, 'which door?').waitFor();
  await ada.reload();
  await readsAll(ada);

  const tablet = await flow.signedIn('ada');
  await openSecretChats(tablet);
  await button(tablet, 'Show a code').click();
  await holdUpPhone(ada, code(tablet, 'Approval code as a QR code'));
  await button(ada, 'Scan its code').click();
  await button(ada, 'Add').click();
  await button(tablet, 'Finish').click();
  await shown(tablet, 'This device can now read your secret chats.').waitFor();
  await back(tablet);
  await tab(tablet, 'Messages').click();
  await readsAll(tablet);
});

async function toggleForwarding(page: Page, friend: string, theirs: string): Promise<void> {
  const title = `Secret chat with ${friend}`;
  await button(page, `More for ${title}`).click();
  await button(page, title).click();
  await shown(page, `${friend} ${theirs} forwarding out.`).waitFor();
  await page.getByRole('switch', { name: 'Allow forwarding out' }).click();
  await page.keyboard.press('Escape');
}

test('a message leaves a secret chat only while both allow it', async ({ flow }) => {
  flow.server.mischief.features = { forwarding: false };
  const { ada, ben } = await startSecretChat(flow);
  await say(ada, 'bring the map');
  await open(ben, 'Ada Secret chat');
  await toggleForwarding(ada, 'Ben', 'doesn’t allow');
  await toggleForwarding(ben, 'Ada', 'allows');
  for (const who of ['Ada', 'You']) await shown(ben, `${who} allowed forwarding out of this chat.`).waitFor();
  const hike = button(ben, /^Group Weekend hike/);
  const forward = async () => {
    await act(ben, 'bring the map', 'Forward');
    await shown(ben, 'Forward out of a secret chat?').waitFor();
    await button(ben, 'Forward').last().click();
    await hike.waitFor();
  };
  await forward();
  await hike.click();
  await shown(ben, 'Forwarded to Weekend hike').waitFor();

  await forward();
  await toggleForwarding(ada, 'Ben', 'allows');
  await shown(ben, 'Ada stopped allowing forwarding out of this chat.').waitFor();
  await hike.click();
  await shown(ben, 'Ada doesn’t allow forwarding out.').waitFor();
  await hike.waitFor({ state: 'detached' });
});

test('a reset that somebody else asks for is stopped, and the keys leave the phone with the account', async ({
  flow,
}) => {
  const { ada } = await startSecretChat(flow);
  await say(ada, 'the code is 4711');
  await field(ada).fill('and the door');
  await back(ada);
  await open(ada, 'Ben Secret chat');
  expect(await field(ada).inputValue()).toBe('and the door');
  await back(ada);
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

test('a code on a computer signs a phone in and brings it into the secret chats', async ({ flow }) => {
  const ada = accountOf(flow, 'Ada');
  const computer = startComputer(flow.server, ada);
  await expect.poll(() => computer.state.ownSettled).toBe(true);
  await computer.identity.setUp();
  await expect.poll(() => computer.state.vault).toMatchObject({ kind: 'certified', v2: true });
  const secret = (await computer.approving.approveLink())!;
  flow.server.world.linkCodes.set('one-time', ada.id);

  const phone = await flow.phone();
  await holdUpCode(phone, buildLinkQrPayload({ url: flow.server.url, code: 'one-time', secret }));
  await button(phone, 'Scan QR to sign in').click();
  await button(phone, 'Continue').click();
  await shown(phone, 'Answering the approving device…').waitFor();
  const { session } = [...flow.server.hub.clients].find(({ mobile }) => mobile)!;
  await computer.approving.linkRedeemed(session.id);
  await shown(phone, 'This device can now read your secret chats.').waitFor();
});

test('two friends verify one another by a scanned code and by the numbers, and are warned when the keys change', async ({
  flow,
}) => {
  const [ada, ben] = [await flow.signedIn('ada'), await flow.signedIn('ben')];
  await setUp(ada);
  await setUp(ben);
  for (const [page, friend] of [
    [ada, 'Ben'],
    [ben, 'Ada'],
  ] as const) {
    await open(page, friend);
    await shown(page, friend).click();
    await button(page, 'Verify in person…').click();
  }
  await holdUpCode(ada, 'https://example.org');
  await button(ada, 'Scan their code').click();
  await ada.getByText(/^That code doesn’t match/).waitFor();
  await holdUpPhone(ada, code(ben, 'Your code for them'));
  await button(ada, 'Scan their code').click();
  const scanned = await ada.getByText(/^The code you scanned matches/).innerText();
  expect(await shown(ada, 'Safety number verified').count()).toBe(0);
  await button(ada, 'Verified').click();
  await shown(ada, 'Ben is verified.').waitFor();

  await button(ben, 'Compare numbers instead…').click();
  const compared = await ben.getByText(/^Only continue if you compared/).innerText();
  await button(ben, 'Verified').click();
  await shown(ben, 'Safety number verified').waitFor();
  const numbers = scanned.match(/\d{5}/g);
  expect(numbers).toHaveLength(12);
  expect(compared.match(/\d{5}/g)).toEqual(numbers);

  // Starting fresh gives Ben new keys, so Ada can't be sure any more that it is him.
  await ada.keyboard.press('Escape');
  await back(ben);
  await back(ben);
  await openSecretChats(ben);
  await button(ben, 'Start fresh…').click();
  await button(ben, 'Start fresh').click();
  await shown(ben, 'Started fresh. Approve your other devices again from here.').waitFor();
  await back(ada);
  await shown(ada, 'Ben').click();
  await shown(ada, 'Safety number changed').waitFor();
  await button(ada, 'Compare new number…').click();
  await button(ada, 'Compare numbers instead…').click();
  const renewed = await ada.getByText(/^Only continue if you compared/).innerText();
  expect(renewed.match(/\d{5}/g)).not.toEqual(numbers);
  await button(ada, 'Accept').click();
  await shown(ada, 'Safety number not verified').waitFor();
});
