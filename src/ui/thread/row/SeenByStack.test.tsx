import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SeenByStack } from './SeenByStack';

test('nine readers are shown as eight avatars and a count, and a screen reader names all nine', async () => {
  const members = Array.from('ABCDEFGHI', (name) => ({ userId: name, displayName: name }));
  await render(<SeenByStack members={members} />);
  await expect.element(page.getByText('+1')).toBeVisible();
  expect(page.getByText('H', { exact: true }).elements()).toHaveLength(1);
  expect(page.getByText('I', { exact: true }).elements()).toHaveLength(0);
  await expect.element(page.getByRole('img', { name: 'Seen by A, B, C, D, E, F, G, H, I' })).toBeVisible();
});
