import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { createAccount } from '../doubles/account';
import { SearchScreen } from './SearchScreen';

test('the first search goes out at once, later ones when the typing pauses', async () => {
  const { gateway, server, sent, connection } = createAccount();
  const onOpenHit = vi.fn();
  await render(
    <View style={{ height: 800 }}>
      <SearchScreen gateway={gateway} selfUserId="me" onBack={() => {}} onOpenHit={onOpenHit} />
    </View>,
  );
  const field = page.getByRole('textbox', { name: 'Search all messages' });
  const asked = () => sent.map((frame) => frame.query);
  await expect.element(field).toHaveFocus();

  await userEvent.keyboard('b');
  await expect.element(page.getByText(/^Keep typing/)).toBeVisible();
  await userEvent.keyboard('oat ');
  await expect.element(page.getByText('Searching…')).toBeVisible();
  await expect.poll(asked).toEqual(['bo', 'boat']);

  const hit = { fromId: 'me', ts: 1, body: 'The boat' };
  server({
    type: 'message-search-result',
    query: 'boat',
    truncated: false,
    hits: [
      { ...hit, conv: 'group:g', messageId: '1' },
      { ...hit, conv: 'chan:x', messageId: '2' },
    ],
  });
  await expect.element(page.getByText("Can't open — not loaded yet")).toBeVisible();
  await expect
    .element(page.getByRole('button', { name: /^You in Channel: The boat — can't/ }))
    .toBeDisabled();
  await page.getByRole('button', { name: 'You in Group: The boat' }).click();
  expect(gateway.groupJumpTarget.get('g')).toBe('1');
  expect(onOpenHit.mock.calls).toEqual([['group:g']]);

  connection.set({ isLive: false });
  await field.fill('sail');
  const retry = page.getByRole('button', { name: 'Try the search again' });
  await expect.element(retry).toBeVisible();
  connection.set({ isLive: true });
  await retry.click();
  await expect.poll(asked).toEqual(['bo', 'boat', 'sail']);
});
