import { afterEach, expect, test } from 'vitest';
import { refuseSecondTaps } from './unmeantPresses';

afterEach(() => document.body.replaceChildren());

test.each(['touch', 'mouse'])(
  'the second half of a double press only reaches the button that took the first: %s',
  async (pointerType) => {
    refuseSecondTaps();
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
    const dispatch = (y: number, ...types: string[]) => {
      for (const type of types) {
        const event = new PointerEvent(type, { bubbles: true, pointerType, detail, clientX: 50, clientY: y });
        document.elementFromPoint(50, y)!.dispatchEvent(event);
      }
      return pressed.splice(0);
    };
    const tap = (y: number) => {
      if (pointerType === 'mouse') detail++;
      return dispatch(y, 'pointerdown', 'click');
    };
    expect([tap(50), tap(50), tap(150)]).toEqual([['One'], ['One'], ['Two']]);
    two!.remove();
    one!.before(two!);
    expect([tap(50), one!.remove(), tap(50)]).toEqual([['Two'], undefined, ['Two']]);
    two!.replaceWith(one!);
    expect(tap(50)).toEqual([]);
    await expect.poll(() => tap(50)).toEqual(['One']);
    one!.replaceWith(two!);
    dispatch(50, 'pointerdown');
    await new Promise((done) => setTimeout(done, 300));
    expect(dispatch(50, 'click')).toEqual([]);
  },
);
