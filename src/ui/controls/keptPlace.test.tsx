import { Pressable } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Text } from '../Text';
import { KeptPlaces } from './keptPlace';
import { RowList } from './RowList';

const ROWS = Array.from({ length: 200 }, (_, i) => `Row ${i}`);

const List = () => (
  <RowList
    name="list"
    testID="list"
    rows={ROWS}
    keyOf={(row) => row}
    drawRow={(row) => (
      <Pressable nativeID={row} role="button" style={{ height: 60 }}>
        <Text>{row}</Text>
      </Pressable>
    )}
  />
);

test('a list that is shown again has its scroll position and focus back', async () => {
  const places = new Map();
  const page = (listed: boolean) => (
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <KeptPlaces value={places}>{listed && <List />}</KeptPlaces>
    </div>
  );
  const screen = await render(page(true));
  const scroller = () => screen.getByTestId('list').element();
  const row = () => document.getElementById('Row 25');
  // Rows are rendered only when the list is scrolled near them.
  await expect
    .poll(() => {
      scroller().scrollTop = 1500;
      return row() && scroller().scrollTop;
    })
    .toBe(1500);
  row()?.focus({ preventScroll: true });
  // The scroll event comes with the next frame.
  await new Promise(requestAnimationFrame);

  await screen.rerender(page(false));
  expect(row()).toBeNull();
  await screen.rerender(page(true));
  expect(scroller().scrollTop).toBe(1500);
  expect(document.activeElement).toBe(row());
});
