import { Pressable } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';

afterEach(() => document.body.replaceChildren());

test.each(['touch', 'mouse'])(
  'the second half of a double press only reaches the button that took the first: %s',
  async (pointerType) => {
    const pressed: string[] = [];
    const [one, two] = ['One', 'Two'].map((name) => {
      const button = document.createElement('button');
      button.style.cssText = 'display:block;width:100%;height:100px';
      button.onclick = () => pressed.push(name);
      document.body.append(button);
      return button;
    });
    // Of a mouse, the system counts all clicks that follow one another quickly.
    let detail = 0;
    const dispatch = (y: number, times: { readonly pointerdown: number; readonly click: number }) => {
      for (const [type, value] of Object.entries(times)) {
        const event = new PointerEvent(type, { bubbles: true, pointerType, detail, clientX: 50, clientY: y });
        Object.defineProperty(event, 'timeStamp', { value });
        document.elementFromPoint(50, y)!.dispatchEvent(event);
      }
      return pressed.splice(0);
    };
    let tapped = 0;
    const tap = (y: number) => {
      if (pointerType === 'mouse') detail++;
      tapped = performance.now();
      return dispatch(y, { pointerdown: tapped, click: tapped });
    };
    expect([tap(50), tap(50), tap(150)]).toEqual([['One'], ['One'], ['Two']]);
    two!.remove();
    one!.before(two!);
    expect([tap(50), one!.remove(), tap(50)]).toEqual([['Two'], undefined, ['Two']]);
    two!.replaceWith(one!);
    expect(tap(50)).toEqual([]);
    await expect.poll(() => tap(50)).toEqual(['One']);
    one!.replaceWith(two!);
    // However long it lasts.
    expect(dispatch(50, { pointerdown: tapped + 100, click: tapped + 900 })).toEqual([]);
  },
);

test('fingers by which the browser enlarges the page, or moves the enlarged one, no longer press anything', async () => {
  const [onPressIn, onPressOut] = [vi.fn(), vi.fn()];
  await render(<Pressable role="button" onPressIn={onPressIn} onPressOut={onPressOut} />);
  const target = page.getByRole('button').element();
  const touches = [new Touch({ identifier: 0, target })];
  const point = (kind: string) => target.dispatchEvent(new PointerEvent(kind, { bubbles: true }));
  const touch = (kind: string) =>
    target.dispatchEvent(new TouchEvent(kind, { bubbles: true, touches, changedTouches: touches }));
  const presses = () => [onPressIn, onPressOut].map(({ mock }) => mock.calls.length);
  point('pointerdown');
  touch('touchstart');
  await expect.poll(presses).toEqual([1, 0]);
  point('pointercancel');
  await expect.poll(presses).toEqual([1, 1]);

  vi.spyOn(visualViewport!, 'scale', 'get').mockReturnValue(2);
  touch('touchstart');
  await expect.poll(presses).toEqual([2, 1]);
  touch('touchmove');
  await expect.poll(presses).toEqual([2, 2]);
});
