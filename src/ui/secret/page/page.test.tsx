import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { RosterDevice } from '../../../e2e/roster/rosterTypes';
import type { Settings } from '../../settings/settings';
import { APPROVABLE, CERTIFIED, createSecretIdentity, HAS_IDENTITY, Shown } from '../doubles/identity';
import { takeBackQuestions } from '../questions';
import { confirmSecret } from '../secretConfirm';
import { SecretChatsSection } from './SecretChatsSection';
import { secretChatsPage, secretChatsWantYou } from './secretChatsPage';
import { forgetShownKey } from './shownKey';

beforeEach(forgetShownKey);

const button = (name: string | RegExp) => page.getByRole('button', { name });
const open = async (...known: Parameters<typeof createSecretIdentity>) => {
  const secrets = createSecretIdentity(...known);
  const ui = (
    <Shown of={secrets}>{(secret) => <SecretChatsSection secret={secret} onAbout={() => {}} />}</Shown>
  );
  return { ...secrets, ui, screen: await render(ui) };
};

const NOT_SAVED = 'That key was not saved — it will not work. Make a new one.';
const key = { code: 'AAAA-BBBB-CCCC-DDDD-EEEE-FFFF-GGGG', qr: 'x' };

test('a recovery key counts once it is saved, and whoever leaves its sheet is told that it was not', async () => {
  const { asked, ui, screen } = await open(
    { vault: CERTIFIED, status: HAS_IDENTITY },
    { 'recovery.show': key, 'recovery.save': 'saved' },
  );
  await button('Save a recovery key').click();
  await expect.element(page.getByLabelText(key.code)).toBeVisible();
  await button('I saved it').click();
  await expect.element(page.getByText('Your recovery key is saved.')).toBeVisible();

  await button('Save a recovery key').click();
  await button('Cancel').click();
  await expect.element(page.getByLabelText(key.code)).not.toBeInTheDocument();
  await expect.element(page.getByText(NOT_SAVED)).not.toBeInTheDocument();
  await button('Save a recovery key').click();
  await expect.element(page.getByLabelText(key.code)).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText(NOT_SAVED)).toBeInViewport();

  await button('Save a recovery key').click();
  await expect.element(page.getByLabelText(key.code)).toBeVisible();
  await screen.unmount();
  expect(asked.map(([name]) => name)).toEqual([
    'recovery.show',
    'recovery.save',
    ...['recovery.show', 'recovery.cancel'],
    ...['recovery.show', 'recovery.cancel'],
    ...['recovery.show', 'recovery.cancel'],
  ]);
  const again = await render(ui);
  await expect.element(page.getByText(NOT_SAVED)).toBeInViewport();
  await again.unmount();
  await render(ui);
  await expect.element(button('Save a recovery key')).toBeVisible();
  await expect.element(page.getByText(NOT_SAVED)).not.toBeInTheDocument();
});

test('if the app ends before a recovery key is confirmed, the page says that it was not saved', async () => {
  const { ui, screen } = await open(
    { vault: CERTIFIED, status: HAS_IDENTITY },
    {
      'recovery.show': key,
      'recovery.save': async () =>
        (await confirmSecret({ kind: 'recovery-save', replace: false })) ? 'saved' : 'not-saved',
    },
  );
  const saveKey = async () => {
    await button('Save a recovery key').click();
    await button('I saved it').click();
    await expect.element(button('Save it')).toBeVisible();
  };
  await saveKey();
  await screen.unmount();
  const again = await render(ui);
  await expect.element(page.getByText(NOT_SAVED)).toBeVisible();
  takeBackQuestions();
  await saveKey();
  await button('Save it').click();
  await again.unmount();
  await render(ui);
  await expect.element(button('Save a recovery key')).toBeVisible();
  await expect.element(page.getByText(NOT_SAVED)).not.toBeInTheDocument();
});

test('the settings ask only for what the person can do on the page', () => {
  const told = (state: Parameters<typeof createSecretIdentity>[0]) => {
    const secretIdentity = createSecretIdentity(state);
    const settings = {
      phone: { gateway: { secretIdentity: { state: secretIdentity.store.get() } } },
    } as unknown as Settings;
    return [secretChatsPage.summary(settings), secretChatsWantYou(settings)];
  };
  expect(told({ vault: APPROVABLE, status: HAS_IDENTITY })).toEqual(['This phone isn’t approved yet', true]);
  const status = { hasIdentity: false, devices: [] };
  expect(told({ vault: APPROVABLE, status })).toEqual(['Not set up yet', false]);
  const unseen = { vault: { kind: 'none' }, status: HAS_IDENTITY } as const;
  expect(told(unseen)).toEqual(['This phone isn’t approved yet', false]);
  expect(told({ ...unseen, settingUp: true })).toEqual(['Not set up yet', false]);
  const nudge = 'dropped';
  expect(told({ vault: CERTIFIED, nudge })).toEqual(['Your recovery key no longer works', true]);
  const vault = { ...CERTIFIED, disowned: true } as const;
  expect(told({ vault, nudge })).toEqual(['Approved on 2 devices', false]);
});

test('a mistyped recovery key can be corrected in place', async () => {
  const restore = vi
    .fn()
    .mockResolvedValueOnce({ kind: 'code', reason: 'checksum' })
    .mockResolvedValueOnce({ kind: 'ok', stale: false });
  const { asked } = await open({ vault: APPROVABLE, status: HAS_IDENTITY }, { restore });
  await button('Restore with recovery key').click();
  await page.getByRole('textbox', { name: 'Recovery key' }).fill('aaaa');
  await button('Restore').last().click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('That recovery key has a typo');
  await userEvent.type(page.getByRole('textbox'), '{Enter}');
  await expect.element(page.getByText('Your secret chats are restored.')).toBeVisible();
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument();
  expect(asked).toEqual([
    ['restore', { code: 'aaaa' }],
    ['restore', { code: 'aaaa' }],
  ]);
});

test('a lost device is removed with a change of keys, one that is only old without', async () => {
  const { asked } = await open(
    { vault: CERTIFIED, status: HAS_IDENTITY },
    { 'ownDevices.lostOrStolen': 'ok', 'ownDevices.remove': 'declined' },
  );
  await button('Remove Tablet').click();
  await button('Just remove it').click();
  await expect.element(page.getByText('Cancelled.')).toBeVisible();
  await button('A device was lost or stolen…').click();
  await page.getByRole('switch', { name: 'Tablet' }).click();
  await button('Remove and change keys').click();
  await expect.element(page.getByText(/^Done — your keys changed/)).toBeVisible();
  expect(asked).toEqual([
    ['ownDevices.remove', 'tab'],
    ['ownDevices.lostOrStolen', ['tab']],
  ]);
});

test('keys that another device changed are settled before a fresh start, after which it is too late', async () => {
  const { asked } = await open(
    { vault: { ...CERTIFIED, inQuestion: true }, status: HAS_IDENTITY },
    { 'ownDevices.startFresh': { ok: true } },
  );
  await button('Start fresh…').click();
  await button('Cancel').click();
  expect(asked).toEqual([]);
  await button('Start fresh…').click();
  await button('Yes, this was me').click();
  await expect.element(page.getByText(/^Started fresh/)).toBeVisible();
  expect(asked).toEqual([['alerts.answerKeysChanged', true, 'aik'], ['ownDevices.startFresh']]);
});

test('an action without a response reports its outcome once it is known', async () => {
  const { set } = await open(
    { vault: CERTIFIED, status: HAS_IDENTITY },
    {
      'ownDevices.lostOrStolen': 'unanswered',
      'ownDevices.startFresh': { ok: false, refused: 'unanswered', aikPub: 'new' },
      'recovery.show': key,
      'recovery.save': 'pending',
    },
  );
  await button('Remove Tablet').click();
  await button('It was lost or stolen').click();
  await expect.element(page.getByText(/^No answer from the server yet/)).toBeVisible();
  set({ vault: { ...CERTIFIED, aikPub: 'next', devices: CERTIFIED.devices.slice(0, 1) } });
  await expect.element(page.getByText(/^Done — your keys changed/)).toBeVisible();
  await button('Start fresh…').click();
  await expect.element(page.getByText(/^No answer from the server yet/)).toBeVisible();
  set({ vault: { ...CERTIFIED, aikPub: 'new' } });
  await expect.element(page.getByText(/^Started fresh/)).toBeVisible();
  await button('Save a recovery key').click();
  await button('I saved it').click();
  await expect.element(page.getByText(/^That key isn’t confirmed yet/)).toBeVisible();
  set({ recoveryFate: 'saved' });
  await expect.element(page.getByText('Your recovery key is saved.')).toBeVisible();
  // The person has read the outcome.
  set({ recoveryFate: null });
  await expect.element(page.getByText(/^That key isn’t confirmed yet/)).not.toBeInTheDocument();
});

test('the person’s own request for a reset counts down, and is not blamed on somebody else', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const reset = { resetId: 'r', landsAt: Date.now() + 3 * 86_400_000 };
  const requested = { notice: { kind: 'reset-requested', ...reset }, at: 1, mine: true } as const;
  await open({
    vault: APPROVABLE,
    status: { ...HAS_IDENTITY, pendingReset: { ...reset, mine: true } },
    notices: [requested],
  });
  await expect.element(page.getByText(/Takes effect in 3 days/)).toBeVisible();
  await expect.element(page.getByText('You asked to start your secret chats fresh.')).toBeVisible();
  await expect.element(page.getByText(/^Someone asked/)).not.toBeInTheDocument();
  vi.setSystemTime(Date.now() + 2 * 86_400_000);
  vi.advanceTimersByTime(60_000);
  await expect.element(page.getByText(/Takes effect in 23 hours/)).toBeVisible();
});

test('only a whole approval code is sent', async () => {
  const { asked } = await open({ vault: CERTIFIED, status: HAS_IDENTITY });
  await button('Type its code').click();
  const field = page.getByRole('textbox', { name: 'Approval code' });
  await field.fill('abcd efgh jkmn pqr');
  await expect.element(button('Approve').last()).toBeDisabled();
  await field.fill('abcd efgh jkmn pqrs');
  await button('Approve').last().click();
  expect(asked).toEqual([['approving.approve', { kind: 'code', code: 'abcd efgh jkmn pqrs' }]]);
});

test('keys that can’t be read can still be removed', async () => {
  const { asked } = await open(
    { vaultError: 'keystore', status: HAS_IDENTITY },
    { 'ownDevices.leave': 'ok' },
  );
  await expect.element(page.getByText(/secure storage can’t be read/)).toBeVisible();
  await button('Remove secret chats from this phone…').click();
  await expect.element(page.getByText('This phone was removed from your secret chats.')).toBeVisible();
  expect(asked).toEqual([['ownDevices.leave']]);
});

test('a phone that can read the secret chats again can cancel the person’s own request for a reset', async () => {
  const reset = { resetId: 'r', landsAt: Date.now() + 3 * 86_400_000, mine: true };
  const { asked } = await open(
    { vault: CERTIFIED, status: { ...HAS_IDENTITY, pendingReset: reset } },
    { 'vetoes.isRunning': () => false, veto: true },
  );
  await expect.element(button('Start fresh…')).toBeDisabled();
  await button('Stop this reset').click();
  await expect.element(page.getByText(/^Cancelled\. Change your password/)).toBeInViewport();
  expect(asked).toContainEqual(['veto', 'r', reset.landsAt]);
});

test('a device that was approved and removed again no longer says that it can read the secret chats', async () => {
  const run = { role: 'newcomer', phase: 'approved' } as const;
  const { set } = await open({ vault: CERTIFIED, status: HAS_IDENTITY, run });
  const canRead = page.getByText('This device can now read your secret chats.');
  await expect.element(canRead).toBeVisible();
  set({ vault: APPROVABLE });
  await expect.element(button('Show a code')).toBeVisible();
  await expect.element(canRead).not.toBeInTheDocument();
});

test('a device that the server reports, too, is listed once', async () => {
  const device = { sdId: 'tab', label: 'Tablet', platform: 'android' } as RosterDevice;
  const self = (kind: 'added' | 'removed') =>
    ({ kind: 'self-event', event: { kind, device, epoch: 2 } }) as const;
  const notices = [self('removed'), { kind: 'device-removed', sdId: 'tab' }, self('added')];
  const { set } = await open({ vault: CERTIFIED, notices: notices.map((notice, at) => ({ notice, at })) });
  await expect.element(page.getByText('A device was added to your secret chats.')).toBeVisible();
  expect(page.getByText('A device was removed from your secret chats.').elements()).toHaveLength(1);
  const told = { notice: { kind: 'device-added', sdId: 'tab', label: 'Tablet' }, at: 3 } as const;
  set({ notices: [told, { notice: self('added'), at: 2 }] });
  await expect.element(page.getByText(/^Tablet can now read your secret chats/)).toBeVisible();
  await expect.element(page.getByText('A device was added to your secret chats.')).not.toBeInTheDocument();
});
