import { useState } from 'react';
import { Pressable, ScrollView } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { pick, seededDice } from '../../platform/doubles/dice';
import { tap, touch } from '../../platform/doubles/finger';
import { useStore } from '../../state/hooks/useStore';
import { createStore, type Store } from '../../state/store';
import { HitArea } from '../controls/HitArea';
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

// No test begins with the second half of a double tap.
afterEach(() => tap([400, 900]));

test.each([0, 5])(
  'a tap just after a change presses the row that was there before, %i rows down',
  async (down) => {
    const press = vi.fn();
    const { rerender } = await render(<List rows={names} press={press} />);
    page.getByTestId('list').element().scrollTop = down * HEIGHT;
    await nextPicture();
    const meant = names[down + 2];
    expect(textAt(2)).toBe(meant);

    const came = performance.now();
    const rows = ['Row 18', ...names.slice(0, 18).toSpliced(down + 1, 0, 'Row 19')];
    await rerender(<List rows={rows} press={press} />);
    await nextPicture();
    expect(textAt(2)).not.toBe(meant);
    tap(placeOf(2), came);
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

test.each([HEIGHT / 2, 5])(
  'just after a change that moves all by less than a pixel, a tap is for the button above the list, not for a row beneath it (%i px up)',
  async (up) => {
    const press = vi.fn();
    const home = (unread: number) => (
      <MovingRows style={{ height: 4 * HEIGHT, marginTop: 0.3 * unread }}>
        <Pressable role="button" onPress={() => press('Mute')} style={{ height: 50, marginBottom: 10 }}>
          <HitArea y={10} />
        </Pressable>
        <ScrollView testID="list">
          {names.map((name) => (
            <Pressable key={name} role="button" onPress={() => press(name)} style={{ height: HEIGHT }}>
              <Text>{`${name}, ${unread} unread`}</Text>
            </Pressable>
          ))}
        </ScrollView>
      </MovingRows>
    );
    const { rerender } = await render(home(0));
    const list = page.getByTestId('list').element();
    list.scrollTop = 3 * HEIGHT;
    await nextPicture();
    await rerender(home(1));
    tap([20, list.getBoundingClientRect().top - up]);
    expect(press.mock.calls).toEqual([['Mute']]);
  },
);

test('a tap meant for a removed row presses none', async () => {
  const press = vi.fn();
  const { rerender } = await render(<List rows={names} press={press} />);
  const came = performance.now();
  await rerender(<List rows={names.slice(1)} press={press} />);
  tap(placeOf(0), came);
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

test('taps at the same spot accept one request after another as they move up', async () => {
  const press = vi.fn();
  const { rerender } = await render(<List rows={names} press={press} />);
  for (let answered = 1; answered <= 6; answered++) {
    // At first, a tap is the second half of a double one.
    const accept = () => {
      tap(placeOf(0));
      return press.mock.calls.flat();
    };
    await expect.poll(accept).toEqual(names.slice(0, answered));
    await nextPicture();
    await rerender(<List rows={names.slice(answered)} press={press} />);
  }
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
  tap(placeOf(2));
  expect(press.mock.lastCall).toEqual([names[5]]);

  // Lists render further rows while they are scrolled, also after the finger has lifted.
  touch(placeOf(1), 'touchmove', 'scroll', 'touchend');
  await rerender(<List rows={names.slice(6)} press={press} />);
  tap(placeOf(1));
  expect(press.mock.lastCall).toEqual([names[7]]);
});

test('after a drag that scrolled nothing, a tap just after a change still presses the row that was there', async () => {
  const press = vi.fn();
  const { rerender } = await render(<List rows={names} press={press} />);
  touch(placeOf(1), 'touchmove', 'touchend', 'scroll');
  const came = performance.now();
  await rerender(<List rows={names.slice(1)} press={press} />);
  tap(placeOf(1), came);
  expect(press.mock.calls).toEqual([[names[1]]]);
});

const LiveList = ({ rows, press }: Pick<ListProps, 'press'> & { rows: Store<readonly string[]> }) => (
  <List rows={useStore(rows)} press={press} />
);

test('whatever comes, goes and moves, and however late a tap is handled, it presses what the person saw, or nothing', async () => {
  let made = 0;
  const newRow = () => `Row ${made++}`;
  const newRows = () => Array.from({ length: 4 }, newRow);
  const rows = createStore<readonly string[]>(newRows());
  const press = vi.fn();
  await render(<LiveList rows={rows} press={press} />);
  const roll = seededDice(1);
  /** What was on the screen, and between which times it came there. */
  const seen = [{ from: 0, by: 0, shown: rows.get() }];
  const drawn = async () => {
    const from = performance.now();
    await nextPicture();
    const picture = { from, by: performance.now(), shown: rows.get() };
    seen.push(picture);
    return picture;
  };
  const change = () => {
    const moved = pick(roll, rows.get());
    const others = rows.get().filter((it) => it !== moved);
    const gone = others.length < 5 ? [moved] : [];
    const come = pick(roll, [gone, [moved], [moved], [moved, newRow()]]);
    rows.set(others.slice(0, 7).toSpliced(roll(4), 0, ...come));
  };
  /** What the person has pressed last and where, and when they saw the effect. */
  let last = { name: '', row: -1, from: 0, by: 0 };
  /** When the finger came down. */
  let at = performance.now();
  for (let round = 0; round < 100; round++) {
    for (let changes = roll(4); changes > 0; changes--) {
      change();
      await drawn();
    }
    // A busy phone gets to the tap only now.
    at = Math.max(at, performance.now() - roll(1200));
    const row = roll(4);
    const isSecondHalf = row === last.row && at < last.by + 250;
    const left = rows.get();
    const goneBy = seen.find(({ by, shown }) => by > last.by && !shown.includes(last.name))?.by;
    // Around these times, either could be right.
    if (at > last.from - 20 && at < last.by + 20) continue;
    if (isSecondHalf && at > last.from + 200) continue;

    const aimed = at > last.by ? Math.max(at - 300, last.by) : at - 300;
    const meant = seen
      .filter(({ from }, i) => from < aimed + 20 && (seen[i + 1]?.by ?? at) > aimed - 20)
      .map(({ shown }) => shown[row]!);
    // After a row was pressed and has gone, the next tap is for the one that has moved up.
    if (meant.includes(last.name) && goneBy && at > goneBy - 60) continue;
    press.mockReset();
    // Some presses bring other rows.
    if (roll(5) === 0) press.mockImplementationOnce(() => rows.set(newRows()));
    tap(placeOf(row), at);
    const [pressed = ''] = press.mock.calls.flat();
    const allowed = isSecondHalf ? [last.name, ''] : meant.map((name) => (left.includes(name) ? name : ''));
    expect(allowed, `round ${round}`).toContain(pressed);
    if (pressed) last = { ...(await drawn()), name: pressed, row };
  }
});
