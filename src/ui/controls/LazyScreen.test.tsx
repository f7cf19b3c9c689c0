import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { restart } from '../../platform/startup/restart';
import { lazyCode } from '../../state/lazyCode';
import { LazyScreen } from './LazyScreen';
import { ScreenBoundary } from './ScreenBoundary';

test('a screen whose code failed to load can be retried', async () => {
  const fetch = vi.fn(async () => 'Here').mockRejectedValueOnce(new Error('offline'));
  await render(<LazyScreen from={lazyCode(fetch)}>{(code) => <p>{code}</p>}</LazyScreen>);
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByText('Here')).toBeVisible();
  expect(fetch).toHaveBeenCalledTimes(2);
});

test("if the server no longer has a screen's code, retrying reloads the app", async () => {
  const startAnew = vi.spyOn(restart, 'now').mockReturnValue();
  const gone = lazyCode(() => Promise.reject(new Error('not found')));
  await render(<LazyScreen from={gone}>{() => null}</LazyScreen>);
  const again = page.getByRole('button', { name: 'Try again' });
  const server = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('offline'));
  await again.click();
  await expect.poll(() => server.mock.settledResults).toHaveLength(1);
  expect(startAnew).not.toHaveBeenCalled();
  await again.click();
  await expect.poll(() => startAnew.mock.calls).toHaveLength(1);
});

test("while a screen's code loads, the person can go back, and no spinner flashes before", async () => {
  const onPress = vi.fn();
  await render(
    <ScreenBoundary leave={{ label: 'Back', onPress }}>
      <LazyScreen from={lazyCode(() => new Promise<string>(() => {}))}>{(code) => <p>{code}</p>}</LazyScreen>
    </ScreenBoundary>,
  );
  expect(page.getByRole('progressbar').elements()).toEqual([]);
  await page.getByRole('button', { name: 'Back' }).click();
  expect(onPress).toHaveBeenCalledOnce();
});
