import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ConnectionWaitContext, ConnectionWaitLine } from './connectionWait';
import { TabHeader } from './TabHeader';

test('a header says that the app waits for the connection, also to screen readers', async () => {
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

test('nothing below the header of a tab moves when the connection is missing', async () => {
  const tab = (waits: boolean) => (
    <ConnectionWaitContext value={waits}>
      <TabHeader title="Friends" />
    </ConnectionWaitContext>
  );
  const { container, rerender } = await render(tab(false));
  const height = container.clientHeight;
  await rerender(tab(true));
  await expect.element(page.getByText('Waiting for connection…').first()).toBeVisible();
  expect(container.clientHeight).toBe(height);
});
