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
    <MessageReactions
      reactions={reactions}
      canToggle={canToggle}
      onToggle={onToggle}
      selfUserId="me"
      mine={false}
    />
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

test('only emoji count as reactions, and of very many the most used and one’s own are shown', async () => {
  const rare = Array.from({ length: 100 }, (_, i) => String.fromCodePoint(0x1f400 + i));
  const reactions: Reaction[] = [
    { emoji: 'Ann agreed', userId: 'ben' },
    ...rare.map((emoji) => ({ emoji, userId: 'ben' })),
    ...['ann', 'ben'].map((userId) => ({ emoji: '🔥', userId })),
    { emoji: '🎉', userId: 'me' },
  ];
  await render(<MessageReactions reactions={reactions} selfUserId="me" mine={false} onToggle={() => {}} />);
  const chips = page.getByRole('button').elements();
  expect(chips.slice(-2).map(({ textContent }) => textContent)).toEqual(['🔥2', '🎉1']);
  await expect.element(page.getByText(`+${rare.length + 2 - chips.length}`)).toBeVisible();
  expect(chips.length).toBeLessThan(50);
  await expect.element(page.getByText('Ann agreed')).not.toBeInTheDocument();
});
