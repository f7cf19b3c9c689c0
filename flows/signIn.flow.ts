import type { Page } from 'playwright-core';
import { addAccount } from '../practice-server/people/accounts';
import { startPracticeServer } from '../practice-server/server';
import { buildLinkQrPayload } from '../src/e2e/devices/linkQr';
import { holdUpCode } from './camera';
import { expect, type Flow, removed, shown, signIn, stored, test } from './harness';
import { answer, button } from './steps';

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const refused = { expected: [/the server responded with a status of 40[013]/] };

async function signOut(page: Page) {
  await tab(page, 'You').click();
  await button(page, 'Sign out').click();
  await answer(page, 'Sign out').click();
  await button(page, 'Sign in').waitFor();
}

/** Opens the link of the newest mail in a tab beside the app, which hardly runs until that tab is closed. */
async function openMail(flow: Flow, page: Page, to: string): Promise<Page> {
  const mail = flow.server.mailbox.mails.findLast((sent) => sent.to === to);
  const tabBeside = await page.context().newPage();
  await tabBeside.goto(flow.address + mail?.path);
  return tabBeside;
}

test('a new person signs up, verifies, is asked for permissions once and stays signed in', async ({
  flow,
}) => {
  const page = await flow.phone(refused);
  await button(page, 'Create an account').click();
  await page.getByLabel('Your name').fill('Dora');
  await page.getByLabel('Email', { exact: true }).fill(' dora@example.org');
  await page.getByLabel('Password', { exact: true }).fill('short');
  await page.getByLabel('Invite code').fill('wel come');
  await button(page, 'Create account').click();
  await shown(page, 'Check the fields marked in red.').waitFor();
  await page.getByLabel('Password', { exact: true }).fill('correct horse');
  await button(page, 'Create account').click();

  await button(page, "I've verified — sign in").click();
  await page.getByText('Not verified yet').first().waitFor();
  await (await openMail(flow, page, 'dora@example.org')).close();
  await button(page, "I've verified — sign in").click();
  await button(page, 'Continue').click();
  // Signing up also sets up secret chats.
  await tab(page, 'You').click();
  await button(page, 'Account & security').click();
  await shown(page, 'Approved on 1 device').waitFor();

  for (const key of ['rozerivu.sessionToken', 'rozerivu.onboardingDone.v1']) await stored(page, key);
  await page.reload();
  await tab(page, 'You').click();
  await shown(page, 'Dora').waitFor();

  // Another account on the same phone finds nothing of the first one.
  await signOut(page);
  await removed(page, 'rozerivu.sessionToken');
  await page.reload();
  await signIn(page, 'ben@example.org');
  await tab(page, 'You').click();
  await shown(page, 'Ben').waitFor();
  expect(await page.getByText('Dora').count()).toBe(0);
});

test('a browser in which parts of the app would fail is told to be too old', async ({ flow }) => {
  const beforeApp = () => {
    CSS.supports = () => false;
  };
  const page = await flow.phone({ expected: [/./], beforeApp });
  await shown(page, 'This browser is too old for Rozerivu. Update it, or use another one.').waitFor();
  // The app doesn't run behind the message, where it would ring.
  expect(await page.evaluate(() => 'defineScript' in globalThis)).toBe(false);
});

test('a browser that may store nothing says so, instead of naming another window', async ({ flow }) => {
  const beforeApp = () => {
    const refuse = () => {
      throw new DOMException('', 'SecurityError');
    };
    Object.defineProperty(window, 'localStorage', { get: refuse });
    navigator.locks.request = async () => refuse();
  };
  const page = await flow.phone({ expected: [/./], beforeApp });
  await page.getByText('This browser doesn’t let Rozerivu store anything.').waitFor();
});

test('a second window warns that a half-filled sign-up form starts again', async ({ flow }) => {
  const page = await flow.phone();
  await button(page, 'Create an account').click();
  await page.getByLabel('Your name').fill('Dora');
  const second = await page.context().newPage();
  await second.goto(`${flow.address}/invite/LAKESIDE`);
  await shown(page, 'Rozerivu is open in another window').waitFor();
  await page.getByText(/A form that you began to fill in here starts again/).waitFor();
  await second.close();
  await button(page, 'Create an account').waitFor();
});

test('a new password comes by mail, and signs the other devices out', async ({ flow }) => {
  const other = await flow.signedIn('ada');
  const page = await flow.phone(refused);
  await signIn(page, 'ada@example.org', 'forgotten');
  await shown(page, 'Wrong email or password.').waitFor();
  await button(page, 'Forgot password?').click();
  await button(page, 'Send reset link').click();
  await page.getByText('a reset link is on its way').first().waitFor();
  const form = await openMail(flow, page, 'ada@example.org');
  await form.getByLabel('New password').fill('a new password');
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByText('Your password is changed.').waitFor();
  await form.close();
  await other.getByRole('alert').getByText('This device was signed out.').waitFor();

  await button(page, 'Back to sign in').click();
  await signIn(page, 'ada@example.org', 'a new password');
  await shown(page, 'Set up Rozerivu').waitFor();
});

test('a scanned code changes the server only after a yes, and people can leave a server that refuses the app', async ({
  flow,
}) => {
  const page = await flow.phone();
  const elsewhere = await startPracticeServer();
  try {
    const eve = addAccount(elsewhere.world, { displayName: 'Eve', email: 'eve@example.org', password: 'x' });
    elsewhere.world.linkCodes.set('one-time', eve.id);
    await holdUpCode(page, buildLinkQrPayload({ url: elsewhere.url, code: 'one-time' }));
    await button(page, 'Scan QR to sign in').click();
    await shown(page, 'Sign in to a different server?').waitFor();
    await button(page, 'Cancel').last().click();
    await button(page, 'Scan QR to sign in').click();
    await button(page, 'Continue').click();
    await shown(page, 'Set up Rozerivu').waitFor();
    await button(page, 'Continue').click();

    // The page doesn't come from this server, so a reload would bring no newer version.
    elsewhere.mischief.minVersion = '100.0';
    elsewhere.dropSockets();
    await button(page, 'Open the newer version').waitFor();
    await button(page, 'Sign out or use another server').click();
    await button(page, 'Sign out').click();
    // The server may have refused the app before the new account had its keys for secret chats, or after.
    const keys = button(page, 'Remove them');
    const login = page.getByText(elsewhere.url);
    await keys.or(login).first().waitFor();
    if (await keys.isVisible()) await keys.click();
    await login.waitFor();
    await button(page, 'Use the default Rozerivu server').click();
    await page.getByText('Using the default Rozerivu server.').first().waitFor({ state: 'attached' });
    await signIn(page, 'ada@example.org');
    await tab(page, 'You').click();
    await shown(page, 'Ada').waitFor();
  } finally {
    await elsewhere.close();
  }
});

test('a notice tells of a new device that can open the account’s pictures', async ({ flow }) => {
  const first = await flow.signedIn('ada');
  await flow.signedIn('ada');
  await first
    .getByText(/just signed in to your account and can now open your pictures/)
    .first()
    .waitFor();
  const keys = [...flow.server.hub.clients].map(({ session }) => session.deviceKey?.pub);
  expect(new Set(keys).size).toBe(2);
});

test('an invite that is opened when the session has expired waits until the person has signed in again', async ({
  flow,
}) => {
  const ben = await flow.signedIn('ben');
  const openInvite = () => ben.goto(`${flow.address}/invite/LAKESIDE`);
  // The second time, the invite is already open as the server ends the session, as on a slow line.
  for (const connectAnew of [openInvite, () => flow.server.dropSockets()]) {
    for (const key of ['rozerivu.sessionToken', 'rozerivu.onboardingDone.v1']) await stored(ben, key);
    flow.server.world.sessions.clear();
    await connectAnew();
    await ben
      .getByText(/^You were signed out/)
      .first()
      .waitFor();
    await signIn(ben, 'ben@example.org');
    await ben.getByRole('dialog').getByText('Lakeside Club', { exact: true }).waitFor();
  }
});

test('an invite that was closed stays closed, whichever way the person goes from there', async ({ flow }) => {
  const ben = await flow.signedIn('ben');
  for (const key of ['rozerivu.sessionToken', 'rozerivu.onboardingDone.v1']) await stored(ben, key);
  const invited = shown(ben, 'Join a community');
  const isHome = async () => {
    await ben.getByRole('tablist').first().waitFor();
    await expect.poll(() => new URL(ben.url()).pathname).toBe('/');
    expect(await invited.count()).toBe(0);
  };
  for (const afterClosing of ['back', 'reload and back']) {
    await ben.goto(`${flow.address}/invite/LAKESIDE`);
    await ben.getByRole('dialog').getByText('Lakeside Club', { exact: true }).waitFor();
    await ben.keyboard.press('Escape');
    await invited.waitFor({ state: 'detached' });
    if (afterClosing !== 'back') await ben.reload();
    await isHome();
    await ben.goBack();
    await isHome();
    await ben.reload();
    await isHome();
  }
});
