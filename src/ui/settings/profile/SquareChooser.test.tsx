import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SquareChooser } from './SquareChooser';

type Places = readonly (readonly [x: number, y: number])[];

test('dragging and pinching choose the part of the picture that shows', async () => {
  const onChoose = vi.fn();
  const size = { w: 1000, h: 600 };
  await render(<SquareChooser picture={new Blob()} size={size} onChoose={onChoose} />);
  const frame = page.getByTestId('square-chooser').element();
  const { left, top, width } = frame.getBoundingClientRect();
  const touch = (type: string, places: Places, changed = places) => {
    const touchesAt = (at: Places) =>
      at.map(([x, y], identifier) => {
        const [pageX, pageY] = [left + x * width, top + y * width];
        return new Touch({ identifier, target: frame, clientX: pageX, clientY: pageY, pageX, pageY });
      });
    const init = { bubbles: true, cancelable: true };
    const touches = { touches: touchesAt(places), changedTouches: touchesAt(changed) };
    frame.dispatchEvent(new TouchEvent(type, { ...init, ...touches }));
  };
  const drag = (...steps: readonly Places[]) => {
    touch('touchstart', steps[0]!);
    for (const step of steps.slice(1)) touch('touchmove', step);
    touch('touchend', [], steps.at(-1));
  };
  const chosen = async () => {
    await page.getByRole('button', { name: 'Use picture' }).click();
    return onChoose.mock.lastCall?.[0];
  };

  drag([[0.5, 0.5]], [[0.75, 0.5]]);
  expect(await chosen()).toEqual({ x: 50, y: 0, size: 600 });
  drag(
    [
      [0.25, 0.5],
      [0.75, 0.5],
    ],
    [
      [0, 0.5],
      [1, 0.5],
    ],
  );
  expect(await chosen()).toEqual({ x: 200, y: 150, size: 300 });
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect(onChoose).toHaveBeenLastCalledWith(null);
});
