import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { lateCode } from '../../state/lateCode';
import { LateScreen } from './LateScreen';

test('code that could not be fetched is fetched again when asked', async () => {
  const fetch = vi.fn(async () => 'Here').mockRejectedValueOnce(new Error('offline'));
  await render(<LateScreen from={lateCode(fetch)}>{(code) => <p>{code}</p>}</LateScreen>);
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByText('Here')).toBeVisible();
  expect(fetch).toHaveBeenCalledTimes(2);
});
