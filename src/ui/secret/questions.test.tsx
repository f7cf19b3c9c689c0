import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { NO_MESSAGES } from '../../secretchat/messages/messageState';
import type { SecretConfirm } from '../../secretchat/vault/types';
import { callInFront } from '../../state/stores/callInFront';
import { ActionButton } from '../controls/ActionButton';
import { APPROVABLE, CERTIFIED, createSecretIdentity, HAS_IDENTITY, Shown } from './doubles/identity';
import { SecretShell } from './SecretShell';
import { confirmSecret } from './secretConfirm';
import { signOutWithSecrets } from './signOutQuestion';
import type { SecretMessages } from './types';

const chatsWith = (...ids: readonly string[]): SecretMessages['state'] => ({
  ...NO_MESSAGES,
  threads: ids.map((id) => ({ id, lastActivityTs: 1, unread: 0 })),
});
const button = (name: string) => page.getByRole('button', { name });

test('a restore asks about the other devices, and the question closes with the shell', async () => {
  const secrets = createSecretIdentity({ vault: CERTIFIED });
  const screen = await render(
    <Shown of={secrets}>{(secret) => <SecretShell secret={secret} nameOf={() => 'Ben'} />}</Shown>,
  );
  const request = {
    kind: 'restore',
    label: 'Phone',
    platform: 'android',
    others: [{ label: 'Tablet', platform: 'android' }],
    stale: false,
    oldClaims: ['Tablet', 'Old one'],
  } as const;
  const restored = confirmSecret(request);
  await button('Restore').click();
  await expect.element(page.getByText(/last updated: Tablet, Old one\./)).toBeVisible();
  await button('Keep them').click();
  expect(await restored).toEqual({ removeOthers: false });

  const left = confirmSecret({ kind: 'leave', lastDevice: false });
  const waiting = confirmSecret({ kind: 'wipe', sole: true });
  await expect.element(button('Remove')).toBeVisible();
  await screen.rerender(<Shown of={secrets}>{() => null}</Shown>);
  expect(await Promise.all([left, waiting])).toEqual([false, false]);
  await expect.element(button('Remove')).not.toBeInTheDocument();
});

test('the question to compare numbers says whose they are and where the friend finds them', async () => {
  const secrets = createSecretIdentity({ vault: CERTIFIED });
  const nameOf = (id: string) => (id === 'ben' ? 'Ben' : undefined);
  await render(<Shown of={secrets}>{(secret) => <SecretShell secret={secret} nameOf={nameOf} />}</Shown>);
  const [[, confirm]] = secrets.told('setConfirm') as [[string, SecretConfirm]];
  const answer = confirm({ kind: 'accept', contactId: 'ben', safety: ['12345'] });
  await expect.element(page.getByText('Accept Ben’s new safety number?')).toBeVisible();
  await expect.element(page.getByText(/your profile › Verify in person › Compare numbers/)).toBeVisible();
  await button('Cancel').click();
  expect(await answer).toBe(false);
});

test('a reset that somebody else requested can be stopped, and is asked about once', async () => {
  const pendingReset = { resetId: 'r', landsAt: Date.now() + 3 * 86_400_000, mine: false };
  const { resetId, landsAt } = pendingReset;
  const reset = { kind: 'reset-requested', resetId, landsAt };
  const secrets = createSecretIdentity(
    { vault: CERTIFIED, notices: [{ notice: reset, at: 1 }] },
    { veto: true },
  );
  const { asked, set } = secrets;
  await render(
    <Shown of={secrets}>{(secret) => <SecretShell secret={secret} nameOf={() => 'Ben'} />}</Shown>,
  );
  // Until the status has come, the reset may be the person's own.
  expect(page.getByRole('dialog').elements()).toEqual([]);
  set({ status: { ...HAS_IDENTITY, pendingReset } });
  await expect.element(button('Stop this reset')).toBeVisible();
  // The person may have asked for it themselves, while this phone was lost.
  await expect.element(page.getByText(/would lose them, so stop it even if you asked/)).toBeVisible();
  // A call comes, and ends.
  callInFront.set(true);
  await expect.element(button('Stop this reset')).not.toBeInTheDocument();
  expect(await confirmSecret({ kind: 'leave', lastDevice: false })).toBe(false);
  callInFront.set(false);
  await button('Stop this reset').click();
  await expect.element(page.getByText(/^Cancelled\. Change your password/)).toBeVisible();
  expect(asked).toEqual([['veto', 'r', landsAt]]);
  await button('OK').click();
  set({
    notices: [
      { notice: { kind: 'device-added' }, at: 2 },
      { notice: reset, at: 1 },
    ],
  });
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('signing out keeps or removes the keys, and shows that it is in progress', async () => {
  let leave = () => {};
  const gone = new Promise<boolean>((resolve) => {
    leave = () => resolve(true);
  });
  const secrets = createSecretIdentity({ vault: CERTIFIED }, { signOut: () => gone });
  const { asked } = secrets;
  const onLogout = vi.fn(async () => {});
  await render(
    <Shown of={secrets}>
      {(secret) => (
        <>
          <SecretShell secret={secret} nameOf={() => 'Ben'} />
          <ActionButton
            label="Leave"
            onPress={() => void signOutWithSecrets(secret, chatsWith('ann'), onLogout)}
          />
        </>
      )}
    </Shown>,
  );
  await button('Leave').click();
  await expect.element(button('Remove them')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Remove them')).not.toBeInTheDocument();
  expect(asked).toEqual([]);
  expect(onLogout).not.toHaveBeenCalled();
  await button('Leave').click();
  await button('Remove them').click();
  await expect.element(page.getByText('Signing out…')).toBeVisible();
  expect(asked).toEqual([['signOut', false]]);
  expect(onLogout).not.toHaveBeenCalled();
  leave();
  await vi.waitFor(() => expect(onLogout).toHaveBeenCalledOnce());
  await expect.element(page.getByText('Signing out…')).not.toBeInTheDocument();
});

test.each([
  [
    'nobody who never set them up',
    { vault: { ...APPROVABLE }, status: { hasIdentity: false, devices: [] } },
    ['ann'],
    true,
  ],
  ['nobody who has none yet', { vault: CERTIFIED, ownSettled: true }, [], true],
  [
    'whoever has them, and stays signed in when the last question is cancelled',
    { vault: CERTIFIED, ownSettled: true },
    ['ann'],
    false,
  ],
  [
    'whoever has them only here, and can bring them back with the recovery key',
    { vault: { ...CERTIFIED, sole: true as const, recoveryKey: true as const }, ownSettled: true },
    ['ann'],
    false,
    /only your recovery key brings them back/,
  ],
  [
    'whoever waits to start fresh, and would wait in vain without the keys',
    {
      vault: { ...APPROVABLE, pendingReset: true },
      status: { ...HAS_IDENTITY, pendingReset: { resetId: 'r1', mine: true, landsAt: 0 } },
    },
    ['ann'],
    false,
    /you have to ask and wait once more/,
  ],
  [
    'whoever waited to start fresh until another device stopped it',
    { vault: { ...APPROVABLE, pendingReset: true }, status: HAS_IDENTITY },
    ['ann'],
    false,
    /^If you keep them/,
  ],
])('signing out asks about the secret chats of %s', async (_, state, friends, leaves, warning?: RegExp) => {
  const secrets = createSecretIdentity(state, { signOut: false });
  const onLogout = vi.fn(async () => {});
  await render(
    <Shown of={secrets}>
      {(secret) => (
        <ActionButton
          label="Leave"
          onPress={() => void signOutWithSecrets(secret, chatsWith(...friends), onLogout)}
        />
      )}
    </Shown>,
  );
  await button('Leave').click();
  if (warning) await expect.element(page.getByText(warning)).toBeVisible();
  if (!leaves) await button('Remove them').click();
  await vi.waitFor(() => expect(leaves ? onLogout.mock.calls : secrets.asked).toHaveLength(1));
  expect(onLogout).toHaveBeenCalledTimes(leaves ? 1 : 0);
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('the late outcome of saving a recovery key is shown over the app until it has been read', async () => {
  const secrets = createSecretIdentity({ vault: CERTIFIED, recoveryFate: 'not-saved' });
  const ui = <Shown of={secrets}>{(secret) => <SecretShell secret={secret} nameOf={() => 'Ben'} />}</Shown>;
  const screen = await render(ui);
  await expect.element(page.getByText(/^That key was not saved/)).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(secrets.asked).toEqual([]);
  await screen.unmount();
  await render(ui);
  await expect.element(page.getByText(/^That key was not saved/)).toBeVisible();
  await button('OK').click();
  await vi.waitFor(() => expect(secrets.asked).toEqual([['recovery.dismissFate']]));
});
