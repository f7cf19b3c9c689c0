import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { restart } from '../../platform/restart';
import { lateCode } from '../../state/lateCode';
import { LateScreen } from './LateScreen';
import { ScreenBoundary } from './ScreenBoundary';

test('a screen whose code failed to load can be retried', async () => {
  const fetch = vi.fn(async () => 'Here').mockRejectedValueOnce(new Error('offline'));
  await render(<LateScreen from={lateCode(fetch)}>{(code) => <p>{code}</p>}</LateScreen>);
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByText('Here')).toBeVisible();
  expect(fetch).toHaveBeenCalledTimes(2);
});

test("if the server no longer has a screen's code, retrying reloads the app", async () => {
  const startAnew = vi.spyOn(restart, 'now').mockReturnValue();
  const gone = lateCode(() => Promise.reject(new Error('not found')));
  await render(<LateScreen from={gone}>{() => null}</LateScreen>);
  const again = page.getByRole('button', { name: 'Try again' });
  const server = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('offline'));
  await again.click();
  await expect.poll(() => server.mock.settledResults).toHaveLength(1);
  expect(startAnew).not.toHaveBeenCalled();
  await again.click();
  await expect.poll(() => startAnew.mock.calls).toHaveLength(1);
});

test("while a screen's code loads, the person can go back", async () => {
  const onPress = vi.fn();
  await render(
    <ScreenBoundary leave={{ label: 'Back', onPress }}>
      <LateScreen from={lateCode(() => new Promise<string>(() => {}))}>{(code) => <p>{code}</p>}</LateScreen>
    </ScreenBoundary>,
  );
  await page.getByRole('button', { name: 'Back' }).click();
  expect(onPress).toHaveBeenCalledOnce();
});
