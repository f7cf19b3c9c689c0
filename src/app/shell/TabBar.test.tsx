import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { TabBar } from './TabBar';

test('each tab says and shows what waits behind it', async () => {
  const onSelect = vi.fn();
  const bar = (messages: number, mentions: number, friends: number, youDot: boolean) => (
    <TabBar
      active="messages"
      onSelect={onSelect}
      homeBadge={{ count: 0, mentions: 0 }}
      messagesBadge={{ count: messages, mentions }}
      friendsBadge={friends}
      youDot={youDot}
    />
  );
  const screen = await render(bar(100, 1, 3, true));
  const spoken = () => Array.from(screen.container.querySelectorAll('[role=tab]'), (tab) => tab.ariaLabel);
  expect(spoken()).toEqual(['Home', 'Messages, 100 unread, 1 mention you', 'Friends, 3', 'You']);
  await expect.element(page.getByText('@99+')).toBeVisible();
  await expect.element(page.getByTestId('update-dot')).toBeVisible();
  const messages = page.getByRole('tab', { name: /Messages/ });
  await expect.element(messages).toHaveAttribute('aria-selected', 'true');
  await messages.click();
  expect(onSelect).toHaveBeenCalledExactlyOnceWith('messages');

  await screen.rerender(bar(0, 0, 0, false));
  expect(spoken()).toEqual(['Home', 'Messages', 'Friends', 'You']);
  await expect.element(page.getByTestId('update-dot')).not.toBeInTheDocument();
});
