import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Reaction } from '../../../vocabulary/chat/messages';
import { MessageReactions } from './MessageReactions';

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
