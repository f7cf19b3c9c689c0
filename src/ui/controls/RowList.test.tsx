import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Text } from '../Text';
import { RowList } from './RowList';

const ROWS = Array.from({ length: 1000 }, (_, i) => `Row ${i}`);

test('a list that was scrolled far down is as light as before once the person is back at its top', async () => {
  const screen = await render(
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <RowList
        name="list"
        testID="list"
        rows={ROWS}
        keyOf={(row) => row}
        drawRow={(row) => (
          <View style={{ height: 60 }}>
            <Text>{row}</Text>
          </View>
        )}
      />
    </div>,
  );
  const list = screen.getByTestId('list').element();
  const drawn = () => list.textContent?.split('Row').length ?? 0;
  const first = drawn();
  list.scrollTop = 30_000;
  await expect.element(screen.getByText('Row 500', { exact: true })).toBeInViewport();
  expect(drawn()).toBeGreaterThan(500);

  list.scrollTop = 0;
  await expect.poll(drawn).toBeLessThan(2 * first);
  await expect.element(screen.getByText('Row 0', { exact: true })).toBeInViewport();
});
