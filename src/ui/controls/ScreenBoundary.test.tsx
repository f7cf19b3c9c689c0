import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { takeFaults } from '../../platform/doubles/faults';
import { fullDate } from '../../vocabulary/dates/timeLabels';
import { Text } from '../Text';
import { ScreenBoundary } from './ScreenBoundary';

const shown = { ts: 0 };
const Dated = () => <Text>{fullDate(shown.ts)}</Text>;

test('a screen that fails to render leaves the others alone, and offers to go back or try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const onPress = vi.fn();
  shown.ts = 9e15;
  await render(
    <>
      <Text>Elsewhere</Text>
      <ScreenBoundary leave={{ label: 'Back', onPress }}>
        <Dated />
      </ScreenBoundary>
    </>,
  );
  await expect.element(page.getByText('Elsewhere')).toBeVisible();
  await page.getByRole('button', { name: 'Back' }).click();
  expect(onPress).toHaveBeenCalledOnce();
  expect(takeFaults()).toEqual(['[screen] drawing failed: RangeError']);
  shown.ts = Date.UTC(2026, 5, 15);
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByText(/2026/)).toBeVisible();
  vi.restoreAllMocks();
});
