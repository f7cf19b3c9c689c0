import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render, renderHook } from 'vitest-browser-react';
import type { PendingResetCheck } from '../../secretchat/sync/resets';
import { SecretResetBanner, useSignedOutResetCheck } from './secretResetCheck';
import type { SecretResets } from './secretResets';

test('pending resets are looked up for every account, even if a check fails', async () => {
  const landsAt = Date.now() + 3_600_000;
  const answers: Record<string, () => PendingResetCheck> = {
    damaged: () => {
      throw new Error('vault');
    },
    calm: () => ({ kind: 'none' }),
    threatened: () => ({ kind: 'pending', resetId: 'r', landsAt }),
  };
  const resets: SecretResets = {
    accounts: async () => Object.keys(answers),
    check: async (userId) => answers[userId]!(),
    veto: async () => true,
  };
  const open = () => resets;
  const hook = await renderHook(() => useSignedOutResetCheck('wss://chat.example', open));
  const found = { pending: [{ userId: 'threatened', resetId: 'r', landsAt }], unchecked: true };
  await expect.poll(() => hook.result.current).toMatchObject(found);

  // Coming back to the foreground checks again.
  delete answers.threatened;
  delete answers.damaged;
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.poll(() => hook.result.current).toMatchObject({ pending: [], unchecked: false });
});

interface SignInProps {
  readonly open: () => SecretResets;
  readonly hasForm: boolean;
}

function SignIn({ open, hasForm }: SignInProps) {
  const { pending, vetoes, veto } = useSignedOutResetCheck('wss://chat.example', open);
  const banners = pending.map((reset) => (
    <SecretResetBanner
      key={reset.resetId}
      landsAt={reset.landsAt}
      veto={vetoes.get(reset.resetId)}
      onCancel={() => veto(reset)}
    />
  ));
  return hasForm && banners;
}

test('a veto that failed can be sent again; one on its way or accepted can’t, even after another form', async () => {
  const landsAt = Date.now() + 47.5 * 3_600_000;
  let answer = (_isStopped: boolean) => {};
  const resets: SecretResets = {
    accounts: async () => ['threatened'],
    check: async () => ({ kind: 'pending', resetId: 'r', landsAt }),
    veto: vi
      .fn(() => new Promise<boolean>((resolve) => (answer = resolve)))
      .mockRejectedValueOnce(new Error('vault')),
  };
  const open = () => resets;
  const { rerender } = await render(<SignIn open={open} hasForm />);
  const showAnotherForm = async () => {
    await rerender(<SignIn open={open} hasForm={false} />);
    await rerender(<SignIn open={open} hasForm />);
  };
  await expect.element(page.getByText('Takes effect in 47 hours')).toBeVisible();
  const stop = page.getByRole('button', { name: 'Stop this reset' });
  await stop.click();
  await expect.element(page.getByText('Couldn’t stop it from here.')).toBeVisible();
  await stop.click();
  await showAnotherForm();
  await expect.element(page.getByRole('button', { name: 'Stopping…' })).toBeDisabled();
  answer(true);
  await expect.element(page.getByText('Cancelled.')).toBeVisible();
  await showAnotherForm();
  await expect.element(page.getByText('Cancelled.')).toBeVisible();
  await expect.element(page.getByRole('button')).not.toBeInTheDocument();
});
