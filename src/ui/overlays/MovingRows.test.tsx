import { useState } from 'react';
import { Pressable, ScrollView } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { tap, touch } from '../../platform/doubles/finger';
import { Text } from '../Text';
import { MovingRows } from './MovingRows';

const HEIGHT = 60;
const names = Array.from({ length: 20 }, (_, i) => `Row ${i}`);

interface ListProps {
  readonly rows: readonly string[];
  readonly press: (name: string) => void;
}

const List = ({ rows, press }: ListProps) => (
  <MovingRows style={{ height: 4 * HEIGHT }}>
    <ScrollView testID="list">
      {rows.map((name) => (
        <Pressable key={name} role="button" onPress={() => press(name)} style={{ height: HEIGHT }}>
          <Text>{name}</Text>
        </Pressable>
      ))}
    </ScrollView>
  </MovingRows>
);

const placeOf = (row: number) => {
  const { left, top } = page.getByTestId('list').element().getBoundingClientRect();
  return [left + 20, top + (row + 0.5) * HEIGHT] as const;
};
const textAt = (row: number) => document.elementFromPoint(...placeOf(row))?.textContent;

/** Waits until the browser has adjusted the scroll position to the change. */
const nextPicture = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));

test.each([0, 5])(
  'a tap just after a change presses the row that was there before, %i rows down',
  async (down) => {
    const press = vi.fn();
    const { rerender } = await render(<List rows={names} press={press} />);
    page.getByTestId('list').element().scrollTop = down * HEIGHT;
    await nextPicture();
    const meant = names[down + 2];
    expect(textAt(2)).toBe(meant);

    const rows = ['Row 18', ...names.slice(0, 18).toSpliced(down + 1, 0, 'Row 19')];
    await rerender(<List rows={rows} press={press} />);
    await nextPicture();
    expect(textAt(2)).not.toBe(meant);
    tap(placeOf(2));
    expect(press.mock.calls).toEqual([[meant]]);
  },
);

test('rows that arrive while their window slides in can be pressed as soon as it rests', async () => {
  const press = vi.fn();
  const { container, rerender } = await render(<List rows={names} press={press} />);
  const sliding = container.animate({ transform: [`translateY(${2 * HEIGHT}px)`, 'none'] }, 60_000);
  await rerender(<List rows={[...names, 'New']} press={press} />);
  sliding.finish();
  tap(placeOf(2));
  expect(press.mock.calls).toEqual([[names[2]]]);
});

test('a tap meant for a removed row presses none', async () => {
  const press = vi.fn();
  const { rerender } = await render(<List rows={names} press={press} />);
  await rerender(<List rows={names.slice(1)} press={press} />);
  tap(placeOf(0));
  expect(press).not.toHaveBeenCalled();
  const isPressed = () => {
    tap(placeOf(0));
    return press.mock.lastCall;
  };
  await expect.poll(isPressed).toEqual([names[1]]);
});

test('a finger held down while rows change places presses the row it came down on', async () => {
  const press = vi.fn();
  const { rerender } = await render(<List rows={['Ann', 'Ben']} press={press} />);
  touch(placeOf(0), 'pointerdown');
  await rerender(<List rows={['Ben', 'Ann']} press={press} />);
  touch(placeOf(0), 'click');
  expect(press.mock.calls).toEqual([['Ann']]);
});

test('a tap that a busy phone handles late, after several changes, presses the row it was meant for', async () => {
  const press = vi.fn();
  const { rerender } = await render(<List rows={['Ann', 'Ben', 'Cleo']} press={press} />);
  touch(placeOf(1), 'pointerdown');
  await rerender(<List rows={['Ben', 'Cleo']} press={press} />);
  await new Promise((done) => setTimeout(done, 350));
  await rerender(<List rows={['Ben', 'Cleo', 'Dora']} press={press} />);
  touch(placeOf(1), 'click');
  expect(press.mock.calls).toEqual([['Ben']]);
});

test('taps at the same spot accept one request after another as they move up', async () => {
  const press = vi.fn();
  const { rerender } = await render(<List rows={names} press={press} />);
  for (let answered = 1; answered <= 6; answered++) {
    tap(placeOf(0));
    await rerender(<List rows={names.slice(answered)} press={press} />);
  }
  expect(press.mock.calls.flat()).toEqual(names.slice(0, 6));
});

function Lists({ press }: Pick<ListProps, 'press'>) {
  const [rows, setRows] = useState(['Ann', 'Ben']);
  return (
    <>
      <List rows={rows} press={press} />
      <Pressable role="button" onPress={() => setRows(['Cleo', 'Dora'])}>
        <Text>Pending</Text>
      </Pressable>
    </>
  );
}

test('rows that changed because of a press, or moved by scrolling, can be pressed at once', async () => {
  const press = vi.fn();
  const { rerender } = await render(<Lists press={press} />);
  await page.getByRole('button', { name: 'Pending' }).click();
  tap(placeOf(1));
  expect(press.mock.lastCall).toEqual(['Dora']);

  await rerender(<List rows={names} press={press} />);
  await rerender(<List rows={names.slice(3)} press={press} />);
  touch(placeOf(1), 'touchmove');
  tap(placeOf(1));
  expect(press.mock.lastCall).toEqual([names[4]]);

  // Lists render further rows while they are scrolled, also after the finger has lifted.
  touch(placeOf(1), 'touchmove');
  await rerender(<List rows={names.slice(6)} press={press} />);
  tap(placeOf(2));
  expect(press.mock.lastCall).toEqual([names[8]]);
});
