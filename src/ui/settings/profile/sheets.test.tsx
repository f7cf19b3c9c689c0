import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { systemClock } from '../../../platform/clock';
import { WAITER_TIMEOUT_MS } from '../../../vocabulary/chat/timing';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../../vocabulary/dates/calendar';
import { IDENTITY_CHANGE_COOLDOWN_DAYS } from '../../../vocabulary/limits';
import { KeptTexts } from '../../controls/keptText';
import { AlertHost } from '../../overlays/AlertHost';
import { AvatarColourSheet } from './AvatarColourSheet';
import { BioSheet } from './BioSheet';
import { CustomStatusSheet } from './CustomStatusSheet';
import { IdentitySheet } from './IdentitySheet';

const SILENCE = 'No response from the server — try again.';
const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByRole('textbox', { name, exact: true });

afterEach(() => void vi.restoreAllMocks());

test('an avatar colour is sent only if it differs from the current one', async () => {
  const onPick = vi.fn();
  const onClose = vi.fn();
  await render(<AvatarColourSheet current="ocean" onPick={onPick} onClose={onClose} />);
  await expect.element(page.getByRole('radio', { name: 'Ocean' })).toBeChecked();
  for (const name of ['Ocean', 'Auto']) await page.getByRole('radio', { name }).click();
  expect([onPick.mock.calls, onClose.mock.calls.length]).toEqual([[['default']], 2]);
});

test('without a chosen colour, "Auto" is marked', async () => {
  await render(<AvatarColourSheet current={undefined} onPick={() => {}} onClose={() => {}} />);
  await expect.element(page.getByRole('radio', { name: 'Auto' })).toBeChecked();
});

test('a bio is saved without outer blanks, and only if it differs', async () => {
  const onSave = vi.fn();
  await render(<BioSheet initial="Skates" onSave={onSave} onClose={() => {}} />);
  await field('Profile bio').fill(' Skates ');
  await expect.element(button('Save')).toBeDisabled();
  await field('Profile bio').fill('x'.repeat(241));
  await expect.element(page.getByText('59 characters left')).toBeVisible();
  await field('Profile bio').fill(' Swims ');
  await button('Save').click();
  await button('Clear').click();
  expect(onSave.mock.calls).toEqual([['Swims'], ['']]);
});

test('a bio left unsaved by going back is there again, until it is cancelled', async () => {
  const texts = new Map<string, string>();
  const onClose = vi.fn();
  const open = () =>
    render(
      <KeptTexts value={texts}>
        <BioSheet initial="Skates" onSave={() => {}} onClose={onClose} />
      </KeptTexts>,
    );
  const first = await open();
  await field('Profile bio').fill('Skates, and swims');
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
  await first.unmount();
  const second = await open();
  await expect.element(field('Profile bio')).toHaveValue('Skates, and swims');
  await button('Cancel').click();
  await second.unmount();
  await open();
  await expect.element(field('Profile bio')).toHaveValue('Skates');
});

test('a status expires counted from the moment it is saved, and an empty one clears it', async () => {
  const onSave = vi.fn();
  const initial = { emoji: '🏔️', text: 'Hiking', expiresAt: Date.now() + 3 * HOUR_MS };
  await render(<CustomStatusSheet initial={initial} onSave={onSave} onClose={() => {}} />);
  await expect.element(page.getByRole('radio', { name: '4 hours', exact: true })).toBeChecked();
  await expect.element(button('Save')).toBeDisabled();
  await page.getByRole('radio', { name: '1 hour', exact: true }).click();
  await expect.element(page.getByText('Clears in about 1 hour')).toBeVisible();
  const before = Date.now();
  await button('Save').click();
  const [saved] = onSave.mock.lastCall!;
  expect(saved).toMatchObject({ emoji: '🏔️', text: 'Hiking' });
  expect(saved.expiresAt - before - HOUR_MS).toBeGreaterThanOrEqual(0);
  await button('Remove emoji').click();
  await field('Status text').fill('\u200b');
  await button('Save').click();
  expect(onSave).toHaveBeenLastCalledWith(null);
});

test('a status that ends soon says so, and is renewed by the marked duration', async () => {
  const onSave = vi.fn();
  const initial = { text: 'Lunch', expiresAt: Date.now() + 5.2 * MINUTE_MS };
  await render(<CustomStatusSheet initial={initial} onSave={onSave} onClose={() => {}} />);
  await expect.element(page.getByText('Clears in 5 minutes')).toBeVisible();
  await page.getByRole('radio', { name: '30 minutes', exact: true }).click();
  await expect.element(page.getByText('Clears in 30 minutes')).toBeVisible();
  await button('Save').click();
  expect(onSave.mock.lastCall![0].expiresAt).toBeGreaterThan(initial.expiresAt);
});

test('on a phone held sideways, the emoji picker leads back to the status', async () => {
  await page.viewport(740, 360);
  onTestFinished(() => page.viewport(414, 896));
  await render(<CustomStatusSheet initial={undefined} onSave={() => {}} onClose={() => {}} />);
  await button('Pick an emoji').click();
  await button('Back').click();
  await expect.element(field('Status text')).toBeVisible();
});

async function openIdentity(lastIdentityChangeAt: number | null = null, reachable = true) {
  const onSubmit = vi.fn(() => reachable);
  const onClose = vi.fn();
  const sheet = (more: { username?: string; displayName?: string; friendError?: string } = {}) => (
    <>
      <IdentitySheet
        displayName="Ada"
        username="Ada#0042"
        lastIdentityChangeAt={lastIdentityChangeAt}
        friendError={null}
        clearError={() => {}}
        onSubmit={onSubmit}
        onClose={onClose}
        {...more}
      />
      <AlertHost />
    </>
  );
  const screen = await render(sheet());
  return {
    onSubmit,
    onClose,
    update: (more: Parameters<typeof sheet>[0]) => screen.rerender(sheet(more)),
    async save(name: string) {
      await field('Display name').fill(name);
      await button('Save').click();
      await button('Change name').click();
    },
  };
}

test('a new name is confirmed first, waits for the server and closes the sheet once accepted', async () => {
  const { onSubmit, onClose, update, save } = await openIdentity();
  await field('Display name').fill(' Ada  ');
  await expect.element(button('Save')).toBeDisabled();
  await field('Number').fill('4a2');
  await expect.element(field('Number')).toHaveValue('42');
  await field('Number').fill('۰۰۴۲');
  await save(' Ada   Lovelace ');
  expect(onSubmit).toHaveBeenCalledExactlyOnceWith('Ada Lovelace', undefined);
  await expect.element(button('Saving…')).toBeDisabled();
  await expect.element(field('Display name')).toHaveAttribute('readonly');

  await update({ friendError: 'name-full' });
  await expect.element(page.getByText(/That display name is full/)).toBeVisible();
  await update({});
  await save('Countess');
  await update({ username: 'Countess#0042', displayName: 'Countess' });
  expect(onClose).toHaveBeenCalledOnce();
});

test('a new number is typed in place of the old one', async () => {
  await openIdentity();
  await field('Number').click();
  await expect.poll(() => getSelection()?.toString()).toBe('0042');
  await userEvent.keyboard('1234');
  await expect.element(field('Number')).toHaveValue('1234');
});

test('the number is shown in full at any text size', async () => {
  await openIdentity();
  const number = field('Number').element() as HTMLInputElement;
  for (const size of ['16px', '29px']) {
    number.style.fontSize = size;
    expect(number.scrollWidth).toBeLessThanOrEqual(number.clientWidth);
  }
});

test("a change that can't reach the server is reported at once", async () => {
  const offline = await openIdentity(null, false);
  await offline.save('Adda');
  const silence = page.getByText(SILENCE);
  await expect.element(silence).toBeVisible();
  await field('Display name').fill('Addi');
  await expect.element(silence).not.toBeInTheDocument();
});

test('the fields unlock when no answer comes, and show a late one', async () => {
  const setTimer = vi.spyOn(systemClock, 'setTimer');
  const { onClose, update, save } = await openIdentity();
  await save('Adda');
  await expect.element(button('Saving…')).toBeVisible();
  setTimer.mock.calls.find(([ms]) => ms === WAITER_TIMEOUT_MS)?.[1]();
  await expect.element(page.getByText(SILENCE)).toBeVisible();
  await field('Display name').fill('Ada L');
  await update({ username: 'Adda#0042', displayName: 'Adda' });
  await expect.element(field('Display name')).toHaveValue('Adda');
  expect(onClose).not.toHaveBeenCalled();
});

test("a recently changed name can't be changed again yet", async () => {
  await openIdentity(Date.now() - (IDENTITY_CHANGE_COOLDOWN_DAYS - 1) * DAY_MS);
  await expect.element(page.getByText(/^You can change this again on /).first()).toBeVisible();
  await expect.element(field('Display name')).toHaveAttribute('readonly');
  await expect.element(button('Pick a random number')).toBeDisabled();
});
