import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Reaction } from '../../../vocabulary/chat/messages';
import { Avatar } from '../../controls/Avatar';
import { ConnectionWaitContext, ConnectionWaitLine } from '../../controls/connectionWait';
import { AvatarButton, MessageReactions, SeenByStack } from './rowWidgets';

test('reactions stand in the order of their first use, and a press takes back one’s own', async () => {
  const onToggle = vi.fn();
  const reactions: Reaction[] = [
    { emoji: '👍', userId: 'ann' },
    { emoji: '🎉', userId: 'me' },
    { emoji: '👍', userId: 'me' },
    { emoji: '🍋', userId: 'ann' },
  ];
  const chips = (canToggle: boolean) => (
    <MessageReactions {...{ reactions, canToggle, onToggle }} selfUserId="me" mine={false} />
  );
  const screen = await render(chips(true));
  const buttons = () => page.getByRole('button').elements();
  expect(buttons().map((button) => button.getAttribute('aria-label'))).toEqual([
    '👍 reaction, 2, tap to remove yours',
    '🎉 reaction, 1, tap to remove yours',
    '🍋 reaction, 1, tap to add yours',
  ]);
  await page.getByText('👍').click();
  await page.getByText('🍋').click();
  expect(onToggle.mock.calls).toEqual([
    ['👍', false],
    ['🍋', true],
  ]);
  await screen.rerender(chips(false));
  await page.getByRole('button', { name: '👍 reaction, 2', exact: true }).click({ force: true });
  expect(onToggle).toHaveBeenCalledTimes(2);
});

test('nine readers are eight faces and a count, and all nine are named', async () => {
  const members = Array.from('ABCDEFGHI', (name) => ({ userId: name, displayName: name }));
  await render(<SeenByStack members={members} />);
  await expect.element(page.getByText('+1')).toBeVisible();
  expect(page.getByText('H', { exact: true }).elements()).toHaveLength(1);
  expect(page.getByText('I', { exact: true }).elements()).toHaveLength(0);
  await expect.element(page.getByRole('img', { name: 'Seen by A, B, C, D, E, F, G, H, I' })).toBeVisible();
});

test('a small picture opens the profile from as far as a finger reaches', async () => {
  const onPress = vi.fn();
  await render(
    <div style={{ padding: 30, width: 32 }}>
      <AvatarButton label="Ann" tag="#0042" size={32} onPress={onPress}>
        <Avatar size={32} name="Ann" />
      </AvatarButton>
    </div>,
  );
  const { left, top } = page
    .getByRole('button', { name: "View Ann's profile, #0042" })
    .element()
    .getBoundingClientRect();
  for (const beyond of [7, 10]) {
    (document.elementFromPoint(left - beyond, top + 16) as HTMLElement).click();
  }
  expect(onPress).toHaveBeenCalledOnce();
});

test('a header says that the app waits, also to a screen reader', async () => {
  const header = (waits: boolean) => (
    <ConnectionWaitContext value={waits}>
      <ConnectionWaitLine />
    </ConnectionWaitContext>
  );
  const screen = await render(header(false));
  const line = page.elementLocator(screen.container).getByText('Waiting for connection…');
  await expect.element(line).not.toBeInTheDocument();
  await screen.rerender(header(true));
  await expect.element(line).toBeVisible();
  await expect
    .poll(() => document.querySelector('body > [aria-live]')?.textContent)
    .toBe('Waiting for connection…');
  await screen.rerender(header(false));
  await expect.element(line).not.toBeInTheDocument();
});
