import { afterEach, expect, test } from 'vitest';
import { refuseSecondTaps } from './unmeantPresses';

afterEach(() => document.body.replaceChildren());

test('the second tap of a double tap only reaches the button that took the first', async () => {
  refuseSecondTaps();
  const pressed: string[] = [];
  const [one, two] = ['One', 'Two'].map((name) => {
    const button = document.createElement('button');
    button.style.cssText = 'display:block;width:100%;height:100px';
    button.onclick = () => pressed.push(name);
    document.body.append(button);
    return button;
  });
  const tap = (y: number) => {
    for (const type of ['pointerdown', 'click']) {
      const event = new PointerEvent(type, { bubbles: true, pointerType: 'touch', clientX: 50, clientY: y });
      document.elementFromPoint(50, y)!.dispatchEvent(event);
    }
    return pressed.splice(0);
  };
  expect([tap(50), tap(50), tap(150)]).toEqual([['One'], ['One'], ['Two']]);
  two!.remove();
  one!.before(two!);
  expect([tap(50), one!.remove(), tap(50)]).toEqual([['Two'], undefined, ['Two']]);
  two!.replaceWith(one!);
  expect(tap(50)).toEqual([]);
  await expect.poll(() => tap(50)).toEqual(['One']);
});
