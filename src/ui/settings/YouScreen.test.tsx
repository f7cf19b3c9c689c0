import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { startTestPhone } from '../../phone/doubles/phone';
import { PhoneContext } from '../../phone/usePhone';
import { systemClock } from '../../platform/clock';
import { AlertHost } from '../overlays/AlertHost';
import { SETTINGS_PAGES } from './pages';
import { settingsIndex } from './search';
import { YouScreen } from './YouScreen';

const SELF = { id: 'me', username: 'Me#0001', displayName: 'Me' };
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const search = page.getByRole('textbox', { name: 'Search settings' });
const results = () =>
  Array.from(document.querySelectorAll<HTMLElement>('[data-testid][role=button]'), (row) => row.ariaLabel);

async function open() {
  const started = await startTestPhone({ hosts: { clock: systemClock } });
  const onSignOut = vi.fn();
  const screen = (
    <PhoneContext value={started.phone}>
      <YouScreen onSignOut={onSignOut} />
      <AlertHost />
    </PhoneContext>
  );
  const { unmount } = await render(screen);
  return {
    ...started,
    onSignOut,
    openAgain: () => unmount().then(() => render(screen)),
    async signIn(features = {}) {
      await started.signIn(features);
      started.deliver({ type: 'self-updated', self: SELF });
    },
  };
}

afterEach(() => vi.useRealTimers());

test("while the app connects, signing out works and the profile can't be changed", async () => {
  const { onSignOut } = await open();
  await expect.element(page.getByText('Connecting…')).toBeVisible();
  await expect.element(button('Set a custom status')).toBeDisabled();
  await button('Profile').click();
  await expect.element(button('Bio')).toBeDisabled();
  // Shown from the start: appearing later, the row would move those below it under a finger.
  await expect.element(button('Add a picture')).toBeDisabled();
  await button('Back').click();
  await search.fill('mood');
  await expect.element(button('Set a custom status')).toBeDisabled();
  await button('Sign out').click();
  expect(onSignOut).toHaveBeenCalledOnce();
});

test('the search lists only offered rows, opens them, and keeps its text afterwards', async () => {
  const { signIn } = await open();
  await signIn({});
  await search.fill('keep');
  await expect.element(page.getByText('Nothing in settings matches “keep”.')).toBeVisible();
  await signIn({ mediaAttachments: true, mediaTiers: true });
  await expect.element(button('How long the server keeps what I send')).toBeVisible();
  await search.fill('private');
  await expect.element(page.getByText('Nothing in settings matches “private”.')).toBeVisible();
  await signIn({ secretChats: true });
  await expect.poll(results).toEqual(['Secret chats']);
  await search.fill('sign out');
  await expect.poll(results).toEqual(['Signed-in devices']);
  await button('Signed-in devices').click();
  await expect.element(page.getByRole('heading', { name: 'Signed-in devices' })).toBeVisible();
  await button('Back').click();
  await expect.element(search).toHaveValue('sign out');
  await expect.element(page.getByRole('heading', { name: 'Account & security' })).not.toBeInTheDocument();
});

test('every switch can be found by the search', async () => {
  const { signIn } = await open();
  await signIn({ mediaAttachments: true, mediaTiers: true });
  const switches = page.getByRole('switch');
  const labels: (string | null)[] = [];
  for (const { title } of SETTINGS_PAGES) {
    await button(title).click();
    // The rows are drawn a frame after the title.
    await expect.poll(() => page.getByRole('dialog').element().textContent).not.toBe(title);
    labels.push(...switches.elements().map((element) => element.ariaLabel));
    await button('Back').click();
  }
  const found = new Set<string | null>(settingsIndex(SETTINGS_PAGES).map(({ label }) => label));
  expect(labels).toContain('Send read receipts');
  expect(labels.filter((label) => !found.has(label))).toEqual([]);
});

test('the setting to leave a call when alone is found and changed, also offline', async () => {
  const { phone } = await open();
  await expect.element(button('Calls')).toHaveAccessibleDescription('Leaving when you’re alone');
  await search.fill('hang up');
  await button('Leave when the other person hangs up').click();
  const leaves = page.getByRole('switch', { name: 'Leave when the other person hangs up' });
  await expect.element(leaves).toBeChecked();
  await leaves.click();
  await expect.element(leaves).not.toBeChecked();
  expect(phone.prefs.get().autoLeaveWhenAlone).toBe(false);
  await leaves.click();
});

test('the number of signed-in devices is shown once it is known, also while the connection is away', async () => {
  const { phone, signIn, deliver, take, sockets, openAgain } = await open();
  const row = button('Account & security');
  const unknown = 'Where you’re signed in, and signing out';
  await expect.element(row).toHaveAccessibleDescription(unknown);
  await signIn();
  await expect.poll(() => take('sessions-req')).not.toEqual([]);
  await expect.element(row).toHaveAccessibleDescription(unknown);
  deliver({ type: 'sessions', sessions: [{ id: 's', current: true }] });
  await expect.element(row).toHaveAccessibleDescription('Only this phone');
  await openAgain();
  expect(row.element()).toHaveAccessibleDescription('Only this phone');
  // The list itself is asked for again: another device may have signed in meanwhile.
  await row.click();
  await button('Signed-in devices').click();
  await expect.poll(() => take('sessions-req')).not.toEqual([]);
  await button('Back').last().click();
  await button('Back').click();
  sockets.last().drop();
  await expect.poll(() => phone.gateway.authed).toBe(false);
  await expect.element(row).toHaveAccessibleDescription('Only this phone');
});

test('an account switch shows its new value before the server confirms it, and can be turned back meanwhile', async () => {
  const { signIn, deliver, take, sockets } = await open();
  await signIn();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await button('Privacy').click();
  const receipts = page.getByRole('switch', { name: 'Send read receipts' });
  await receipts.click();
  await expect.element(receipts).not.toBeChecked();
  await expect.element(receipts).toHaveAttribute('aria-busy', 'true');
  await receipts.click();
  await expect.element(receipts).toBeChecked();
  await expect.element(receipts).toHaveAttribute('aria-busy', 'false');
  expect(take('set-read-receipts')).toEqual([{ enabled: false }, { enabled: true }]);
  await receipts.click();
  await expect.element(receipts).toHaveAttribute('aria-busy', 'true');
  vi.advanceTimersByTime(8000);
  await expect.element(receipts).toHaveAccessibleDescription(/hasn’t reached the server yet/);
  deliver({ type: 'self-updated', self: { ...SELF, readReceipts: false } });
  await expect.element(receipts).not.toBeChecked();
  await expect.element(receipts).toHaveAttribute('aria-busy', 'false');

  // A change that waits for the connection is also shown after the page is opened again.
  sockets.last().drop();
  await receipts.click();
  await button('Back').click();
  await button('Privacy').click();
  await expect.element(receipts).toBeChecked();
  await expect.element(receipts).toHaveAttribute('aria-busy', 'true');
});

test('profile changes made offline are still there when the page is opened again', async () => {
  const { signIn, sockets } = await open();
  await signIn();
  sockets.last().drop();
  await button('Set a custom status').click();
  await page.getByRole('textbox', { name: 'Status text' }).fill('ברכבת to Haifa');
  await button('Save').click();
  await expect.element(page.getByText('ברכבת to Haifa', { exact: true })).toBeVisible();
  await button('ברכבת to Haifa').click();
  await expect.element(page.getByRole('textbox', { name: 'Status text' })).toHaveValue('ברכבת to Haifa');
  await button('Cancel').click();

  await button('Profile').click();
  await button('Bio').click();
  await page.getByRole('textbox', { name: 'Profile bio' }).fill('אוהבת maps');
  await button('Save').click();
  await expect.element(button('Bio')).toHaveAccessibleDescription('אוהבת maps');
  await button('Avatar colour').click();
  await page.getByRole('radio').nth(1).click();
  await button('Avatar colour').click();
  await expect.element(page.getByRole('radio').nth(1)).toBeChecked();
});

test('a device list that fails to load can be retried, and until then no device can be signed out', async () => {
  const { signIn, deliver, take } = await open();
  await signIn();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await search.fill('logins');
  await button('Signed-in devices').click();
  await expect.element(page.getByText('Loading your devices…')).toBeVisible();
  await expect.element(button('Sign out everywhere else')).toBeDisabled();
  const again = button('Try again');
  // The timeout starts in an effect, which may run after the text is visible; so advance the clock repeatedly.
  await expect.poll(() => vi.advanceTimersByTime(8000) && again.query()).toBeTruthy();
  take('sessions-req');
  await again.click();
  await expect.element(page.getByText('Loading your devices…')).toBeVisible();
  expect(take('sessions-req')).toHaveLength(1);
  deliver({
    type: 'sessions',
    sessions: [
      { id: 's', label: 'Phone', current: true },
      { id: 't', label: 'Tablet', platform: 'watch' },
    ],
  });
  await expect.element(button('Sign out Tablet')).toBeVisible();
  await expect.element(button('Sign out Phone')).not.toBeInTheDocument();
  await expect.element(button('Sign out everywhere else')).toBeEnabled();
});
