import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { translate } from '../../../platform/doubles/translate';
import type { NewcomerRun } from '../../../secretchat/sync/syncState';
import { callInFront } from '../../../state/stores/callInFront';
import { APPROVABLE, CERTIFIED, createSecretIdentity, HAS_IDENTITY, Shown } from '../doubles/identity';
import { SecretSetupCard } from '../SecretSetupCard';
import { confirmSecret } from '../secretConfirm';
import { SecretNudges } from './SecretNudges';

const button = (name: string | RegExp) => page.getByRole('button', { name });
const request = {
  kind: 'approve',
  label: 'Tablet',
  platform: 'android',
  fingerprint: ['12345'],
  own: ['67890'],
  via: 'scan',
} as const;

test('a double tap on "Show numbers" approves nobody', async () => {
  const secrets = createSecretIdentity({
    vault: CERTIFIED,
    run: { role: 'approver', phase: 'asking' },
  });
  const { set } = secrets;
  await render(<Shown of={secrets}>{(secret) => <SecretNudges secret={secret} />}</Shown>);
  const answered = vi.fn();
  void confirmSecret(request).then(answered);
  // The second press hits "Approve", which has replaced "Show numbers" by then.
  await button('Show numbers').dblClick();
  await expect.element(page.getByText(/12345/)).toBeVisible();
  expect(answered).not.toHaveBeenCalled();
  await button('Approve').click();
  await vi.waitFor(() => expect(answered).toHaveBeenCalledWith(true));

  void confirmSecret(request).then(answered);
  await expect.element(button('Add')).toBeVisible();
  set({ run: { role: 'approver', phase: 'failed', reason: 'aborted' } });
  await vi.waitFor(() => expect(answered).toHaveBeenLastCalledWith(false));
  await expect.element(button('Scan again')).toBeVisible();
});

const newcomer = {
  fromSession: 'n',
  sdId: 'n',
  label: '',
  platform: 'android',
  expiresAt: Date.now() + 1e6,
};

test('the person is asked about a device that another one approved until they say whose it is', async () => {
  const added = ['Stranger', 'Laptop'].map((label) => ({
    sdId: label,
    label,
    platform: 'desktop' as const,
    addedAt: 1,
  }));
  const secrets = createSecretIdentity(
    { vault: CERTIFIED, added },
    {
      'ownDevices.lostOrStolen': 'ok',
      'others.answerAdded': async (sdId: string) =>
        secrets.set({ added: secrets.store.get().added.filter((device) => device.sdId !== sdId) }),
    },
  );
  const { asked } = secrets;
  await render(<Shown of={secrets}>{(secret) => <SecretNudges secret={secret} />}</Shown>);
  await expect.element(page.getByText(/^Stranger \(computer\) can now read/)).toBeVisible();
  await button('No, remove it').click();
  // Whoever used it knows the keys.
  await expect.element(page.getByText(/^Done — your keys changed/)).toBeVisible();
  expect(asked).toEqual([
    ['ownDevices.lostOrStolen', ['Stranger']],
    ['others.answerAdded', 'Stranger'],
  ]);
  await button('OK').click();
  await button('Later').click();
  for (const isCalling of [true, false]) {
    callInFront.set(isCalling);
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  }
  secrets.set({ waiting: [newcomer] });
  await expect.element(button('Scan its code')).toBeVisible();
  expect(button('Yes, it was me').elements()).toEqual([]);
  secrets.set({ waiting: [] });
  await button('Yes, it was me').click();
  await vi.waitFor(() => expect(asked.at(-1)).toEqual(['others.answerAdded', 'Laptop']));
});

test('a device that was removed elsewhere is no longer asked about', async () => {
  const stranger = { sdId: 's', label: 'Stranger', platform: 'desktop' as const, addedAt: 1 };
  const secrets = createSecretIdentity({ vault: CERTIFIED, added: [stranger] });
  await render(<Shown of={secrets}>{(secret) => <SecretNudges secret={secret} />}</Shown>);
  await expect.element(button('No, remove it')).toBeVisible();
  secrets.set({ added: [] });
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(secrets.asked).toEqual([]);
});

test('sheets and alerts about devices wait until a call has ended', async () => {
  const stranger = { sdId: 's', label: 'Stranger', platform: 'desktop' as const, addedAt: 1 };
  const secrets = createSecretIdentity({ vault: CERTIFIED, added: [stranger] });
  await render(<Shown of={secrets}>{(secret) => <SecretNudges secret={secret} />}</Shown>);
  await expect.element(button('Yes, it was me')).toBeVisible();
  callInFront.set(true);
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  callInFront.set(false);
  await button('Yes, it was me').click();
  callInFront.set(true);
  secrets.set({ added: [], waiting: [newcomer] });
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  callInFront.set(false);
  await expect.element(button('Scan its code')).toBeVisible();
});

test('a person who has lost every other device is offered the recovery key and a fresh start', async () => {
  const landsAt = Date.now() + 3 * 86_400_000;
  // Nobody was there to enter the code.
  const run = { role: 'newcomer', phase: 'failed', reason: 'timed-out', fingerprint: [] } as const;
  const { asked, set, ...secrets } = createSecretIdentity(
    { vault: APPROVABLE, status: HAS_IDENTITY, run },
    { restore: { kind: 'ok', stale: false }, 'ownDevices.startFresh': { ok: true, landsAt } },
  );
  const { container } = await render(
    <Shown of={secrets}>{(secret) => <SecretSetupCard identity={secret} />}</Shown>,
  );
  await expect.element(page.getByText(/It waits 3 days, and any device/)).toBeVisible();
  await button('Restore with recovery key').click();
  await page.getByLabelText('Recovery key', { exact: true }).fill('ABCD');
  await page.getByRole('button', { name: 'Restore', exact: true }).click();
  await expect.element(page.getByText('Your secret chats are restored.')).toBeVisible();
  await button('Start fresh…').click();
  await expect.element(page.getByText(/^Requested\. Takes effect in 3 days/)).toBeVisible();
  expect(asked).toEqual([['restore', { code: 'ABCD' }], ['ownDevices.startFresh']]);
  set({ status: { ...HAS_IDENTITY, pendingReset: { resetId: 'r', landsAt, mine: true } } });
  await expect.element(page.getByText(/^Your request to start fresh\. Takes effect in 3 days/)).toBeVisible();
  await expect.element(button('Start fresh…')).not.toBeInTheDocument();
  // Another device stops it, while the browser translates the page.
  translate(container);
  set({ status: HAS_IDENTITY, notices: [{ notice: { kind: 'reset-cancelled' }, at: 1 }] });
  await expect.element(page.getByText(/^The request .* was cancelled\.$/)).toBeVisible();
  await expect.element(page.getByText(/^Requested/)).not.toBeInTheDocument();
});

test('a listed phone that no longer trusts its list of devices is offered a fresh start, but no restore', async () => {
  const vault = { ...APPROVABLE, red: true } as const;
  const secrets = createSecretIdentity({ vault, status: HAS_IDENTITY, claimed: true, v2Switch: true });
  await render(<Shown of={secrets}>{(secret) => <SecretSetupCard identity={secret} />}</Shown>);
  await expect.element(page.getByText(/If none does, start fresh below/)).toBeVisible();
  await expect.element(button('Start fresh…')).toBeVisible();
  await expect.element(button('Restore with recovery key')).not.toBeInTheDocument();
});

const showing: NewcomerRun = { role: 'newcomer', phase: 'showing', code: 'ABCD-EFGH', qr: 'x' };
test.each([
  ['a code that nobody looks at any more', showing, ['cancelRun']],
  ['no run that a device has answered', { ...showing, phase: 'answered' } as const, null],
])('leaving the card cancels %s', async (_, run, last) => {
  const secrets = createSecretIdentity({ vault: APPROVABLE, status: HAS_IDENTITY });
  const { asked, set } = secrets;
  const screen = await render(
    <Shown of={secrets}>{(secret) => <SecretSetupCard identity={secret} />}</Shown>,
  );
  await button('Show a code').click();
  await vi.waitFor(() => expect(asked).toEqual([['joining.join']]));
  set({ run });
  await expect.element(page.getByText('ABCD-EFGH')).toBeVisible();
  await expect.element(button('Show a code')).toBeDisabled();
  await screen.unmount();
  expect(asked.slice(1)).toEqual(last ? [last] : []);
});
