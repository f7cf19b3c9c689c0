import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AuthField, AuthHeading, AuthMessage, AuthPrimaryButton } from './widgets';

/** What a screen reader was told since the start of the test. */
function listen(): string[] {
  const told: string[] = [];
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      const live = target instanceof Element && target.closest('[aria-live]');
      if (live) told.push(...Array.from(addedNodes, (node) => node.textContent ?? ''));
    }
  }).observe(document.body, { childList: true, subtree: true });
  return told;
}

test('a field is described by its problem while it has one, and announces it', async () => {
  const told = listen();
  const field = (problem?: string) => (
    <AuthField label="Password" help="Eight or more." problem={problem} secret />
  );
  const screen = await render(field());
  const input = page.getByRole('textbox', { name: 'Password' });
  await expect.element(input).toHaveAccessibleDescription('Eight or more.');
  await page.getByRole('button', { name: 'Show password' }).click();
  await screen.rerender(field('Too short.'));
  await expect.element(input).toHaveAccessibleDescription('Too short.');
  // The password is still revealed.
  await expect.element(page.getByRole('button', { name: 'Hide password' })).toBeVisible();
  await expect.element(input).not.toHaveAttribute('type', 'password');
  await expect.element(page.getByText('Eight or more.')).not.toBeInTheDocument();
  await expect.poll(() => told).toEqual(['Too short.']);
});

test('a screen that takes the place of another one begins at its heading', async () => {
  const screen = await render(<AuthHeading key="1" text="Sign in" />);
  await screen.rerender(<AuthHeading key="2" text="Sign up" />);
  await expect.element(page.getByRole('heading')).toHaveFocus();
});

test('a message is announced again only with a new number', async () => {
  const told = listen();
  const message = (seq: number) => <AuthMessage tone="error" text="No." seq={seq} />;
  const screen = await render(message(1));
  await screen.rerender(message(1));
  await screen.rerender(message(2));
  await expect.poll(() => told).toEqual(['No.', 'No.']);
});

test('a busy button keeps the focus and does nothing', async () => {
  const onPress = vi.fn();
  const button = (busy: boolean) => <AuthPrimaryButton label="Send" busy={busy} onPress={onPress} />;
  const screen = await render(button(false));
  const send = page.getByRole('button', { name: 'Send' });
  await send.click();
  await screen.rerender(button(true));
  await expect.element(send).toHaveFocus();
  await send.click();
  expect(onPress).toHaveBeenCalledOnce();
});
