import { Pressable, ScrollView } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { onlyOpens } from '../../platform/movedButtons';
import { Text } from '../Text';
import { MovingRows } from './MovingRows';

const HEIGHT = 60;
/** Waits until the positions of the rendered rows have been read. */
const pictures = async () => {
  for (let i = 0; i < 3; i++) await new Promise(requestAnimationFrame);
};

async function list(first: readonly string[], kind: object = {}) {
  const pressed = vi.fn();
  const draw = (rows: readonly string[]) => (
    <MovingRows style={{ height: 4 * HEIGHT }}>
      <ScrollView testID="list">
        {rows.map((name) => (
          <Pressable
            key={name}
            {...kind}
            role="button"
            onPress={() => pressed(name)}
            style={{ height: HEIGHT }}
          >
            <Text>{name}</Text>
          </Pressable>
        ))}
      </ScrollView>
    </MovingRows>
  );
  const screen = await render(draw(first));
  await pictures();
  /** Clicks at once, without Playwright's wait until the row can be pressed. */
  const tap = (place: number) =>
    page.getByTestId('list').click({ force: true, position: { x: 20, y: (place + 0.5) * HEIGHT } });
  return { pressed, tap, show: (rows: readonly string[]) => screen.rerender(draw(rows)) };
}

test('a row that has just moved under the finger is not pressed, one that stayed in place is', async () => {
  const { pressed, tap, show } = await list(['Ann', 'Ben', 'Cleo', 'Dora']);
  await tap(1);
  await show(['Cleo', 'Ann', 'Ben', 'Dora']);
  await tap(1);
  await tap(3);
  expect(pressed.mock.calls).toEqual([['Ben'], ['Dora']]);
  // A click that waits until the row accepts presses.
  await page.getByRole('button', { name: 'Ann' }).click();
  expect(pressed.mock.lastCall).toEqual(['Ann']);
});

test('if rows only open something, a press opens the row that was there when the finger set out', async () => {
  const { pressed, show } = await list(['Ann', 'Ben', 'Cleo', 'Dora'], onlyOpens);
  const rows = () => page.getByRole('button').elements();
  const isHeld = () => rows().some((row) => getComputedStyle(row).pointerEvents === 'none');
  const { left, top } = rows()[0]!.getBoundingClientRect();
  const touch = (place: number) => {
    const at = { clientX: left + 20, clientY: top + (place + 0.5) * HEIGHT };
    for (const type of ['pointerdown', 'click']) {
      const under = document.elementFromPoint(at.clientX, at.clientY)!;
      const event = { ...at, bubbles: true, cancelable: true, pointerType: 'touch' };
      under.dispatchEvent(new PointerEvent(type, event));
    }
  };
  await show(['Cleo', 'Ann', 'Ben', 'Dora']);
  touch(1);
  expect(pressed.mock.calls).toEqual([['Ben']]);
  await expect.poll(isHeld).toBe(false);
  // A press meant for a removed row doesn't press the row in its place.
  await show(['Ann', 'Ben', 'Dora']);
  touch(0);
  expect(pressed).toHaveBeenCalledOnce();
  await expect.poll(isHeld).toBe(false);
  touch(0);
  expect(pressed.mock.lastCall).toEqual(['Ann']);
});

test('a finger held down while rows change places presses none of them', async () => {
  const { pressed, show } = await list(['Ann', 'Ben']);
  const ben = page.getByRole('button', { name: 'Ben' }).element();
  const touch = (type: string) =>
    ben.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, pointerType: 'touch' }));
  touch('pointerdown');
  await show(['Ben', 'Ann']);
  await expect.poll(() => getComputedStyle(ben).pointerEvents).toBe('none');
  await expect.poll(() => getComputedStyle(ben).pointerEvents).not.toBe('none');
  // The browser sends the click to whatever is under the finger when it lifts.
  touch('click');
  expect(pressed).not.toHaveBeenCalled();
  touch('pointerdown');
  touch('click');
  expect(pressed.mock.calls).toEqual([['Ben']]);
});

test('rows moved by scrolling, or kept in place while others are added above, can be pressed at once', async () => {
  const names = Array.from({ length: 20 }, (_, i) => `Row ${i}`);
  const { pressed, tap, show } = await list(names);
  const scroller = page.getByTestId('list').element();
  const settled = new Promise((resolve) =>
    addEventListener('scrollend', resolve, { once: true, capture: true }),
  );
  scroller.scrollTop = 5 * HEIGHT;
  await settled;
  await tap(0);
  await show(['New', ...names]);
  await pictures();
  expect(scroller.scrollTop).toBe(6 * HEIGHT);
  await tap(1);
  expect(pressed.mock.calls).toEqual([['Row 5'], ['Row 6']]);
});
