import { Activity } from 'react';
import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Text } from '../Text';
import { RowList } from './RowList';

const ROWS = Array.from({ length: 1000 }, (_, i) => `Row ${i}`);

test('a list that was scrolled far down is light again once the person has been elsewhere', async () => {
  const page = (isCovered: boolean) => (
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <Activity mode={isCovered ? 'hidden' : 'visible'}>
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
      </Activity>
    </div>
  );
  const screen = await render(page(false));
  const list = screen.getByTestId('list').element();
  const drawn = () => list.textContent?.split('Row').length ?? 0;
  const first = drawn();
  const scrollTo = async (row: number) => {
    list.scrollTop = row * 60;
    await expect.element(screen.getByText(`Row ${row}`, { exact: true })).toBeInViewport();
  };
  await scrollTo(500);
  await scrollTo(300);
  expect(drawn()).toBeGreaterThan(500);

  await screen.rerender(page(true));
  await expect.poll(drawn).toBeLessThan(400);
  await screen.rerender(page(false));
  await expect.element(screen.getByText('Row 300', { exact: true })).toBeInViewport();
  await scrollTo(0);
  await screen.rerender(page(true));
  await expect.poll(drawn).toBeLessThan(2 * first);
});
