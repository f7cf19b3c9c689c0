import { Activity, memo, type ReactNode } from 'react';
import { Pressable, TextInput } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Text } from '../Text';
import { KeptPlaces } from './keptPlace';
import { RowList } from './RowList';

const ROWS = Array.from({ length: 1000 }, (_, i) => `Row ${i}`);

interface ListProps {
  readonly rows?: readonly string[];
  readonly header?: ReactNode;
}

const List = ({ rows = ROWS, header }: ListProps) => (
  <RowList
    name="list"
    testID="list"
    rows={rows}
    header={header}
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

const Page = (props: ListProps) => (
  <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
    <List {...props} />
  </div>
);

test.each([
  ['the first row in view moves to the start', 'Row 10'],
  ['one in the middle moves there', 'Row 12'],
  ['one further down moves there', 'Row 40'],
  ['a new one comes there', 'New row'],
])('what is in view stays there when %s', async (_, moved) => {
  const screen = await render(<Page />);
  const list = screen.getByTestId('list').element();
  list.scrollTop = 600;
  const row = screen.getByText('Row 13', { exact: true });
  await expect.element(row).toBeInViewport();
  const { top } = row.element().getBoundingClientRect();
  await screen.rerender(<Page rows={[moved, ...ROWS.filter((name) => name !== moved)]} />);
  // The browser may move the list with the next frame.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  expect(row.element().getBoundingClientRect().top).toBe(top);
});

test('the next row takes the place of one that has gone, as for answering requests one after another', async () => {
  const screen = await render(<Page />);
  const list = screen.getByTestId('list').element();
  list.scrollTop = 600;
  const topOf = (row: string) => screen.getByText(row, { exact: true }).element().getBoundingClientRect().top;
  await expect.element(screen.getByText('Row 13', { exact: true })).toBeInViewport();
  const top = topOf('Row 12');
  await screen.rerender(<Page rows={ROWS.filter((name) => name !== 'Row 12')} />);
  await expect.poll(() => topOf('Row 13')).toBe(top);
});

test('a field that opens above the rows with the focus comes into view', async () => {
  const screen = await render(<Page />);
  const list = screen.getByTestId('list').element();
  list.scrollTop = 600;
  await expect.element(screen.getByText('Row 13', { exact: true })).toBeInViewport();
  await screen.rerender(<Page header={<TextInput autoFocus aria-label="Handle" />} />);
  await expect.element(screen.getByLabelText('Handle')).toBeInViewport();
});

test('a list that was scrolled far down is light again once the person has been elsewhere', async () => {
  const page = (isCovered: boolean) => (
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <Activity mode={isCovered ? 'hidden' : 'visible'}>
        <List />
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

test('a list that was still scrolling when something was opened from it keeps its rows the next time, too', async () => {
  const page = (isCovered: boolean) => (
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <KeptPlaces value={places}>
        <Activity mode={isCovered ? 'hidden' : 'visible'}>
          <List />
        </Activity>
      </KeptPlaces>
    </div>
  );
  const places = new Map();
  const screen = await render(page(false));
  const list = screen.getByTestId('list').element();
  list.scrollTop = 300 * 60;
  await expect.element(screen.getByText('Row 300', { exact: true })).toBeInViewport();
  list.scrollTop += 10;
  // The scroll event comes with the next frame.
  await new Promise(requestAnimationFrame);
  for (let time = 0; time < 2; time++) {
    await screen.rerender(page(true));
    // By then, the scroll view has noticed that the scrolling is over.
    await new Promise((done) => setTimeout(done, 200));
    await screen.rerender(page(false));
  }
  await expect.element(screen.getByText('Row 300', { exact: true })).toBeInViewport();
});

/** Takes as long as on a slow phone. */
const SlowRow = memo(({ row }: { readonly row: string }) => {
  const until = performance.now() + 2;
  while (performance.now() < until);
  return <Text style={{ height: 60 }}>{row}</Text>;
});

test('a list that is scrolled fast shows its rows, however long a phone takes to draw them', async () => {
  const screen = await render(
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <RowList
        name="slow"
        testID="list"
        rows={ROWS}
        keyOf={String}
        drawRow={(row) => <SlowRow row={row} />}
      />
    </div>,
  );
  const list = screen.getByTestId('list').element();
  const missing: number[] = [];
  for (let row = 10; row < 200; row += 10) {
    list.scrollTop = row * 60;
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    if (!list.textContent?.includes(`Row ${row}Row`)) missing.push(row);
  }
  expect(missing).toEqual([]);
});
