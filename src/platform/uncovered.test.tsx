import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { guardPressed, guardPushed, guardUncovered } from './uncovered';

const HEIGHT = 100;

/** Stands in the page with buttons below one another. */
function show(names: readonly string[], parent: Element = document.body): HTMLElement {
  const part = document.createElement('div');
  if (parent === document.body) part.style.cssText = 'position:fixed;inset:0;z-index:9999';
  for (const name of names) {
    const button = document.createElement('button');
    button.id = name;
    button.style.cssText = `display:block;width:100%;height:${HEIGHT}px`;
    part.append(button);
  }
  if (parent === document.body) parent.append(part);
  else parent.prepend(part);
  return part;
}

/** What a finger meets there, from the top down. */
const met = () => [0, 1, 2].map((row) => document.elementFromPoint(50, (row + 0.5) * HEIGHT)?.id);

const press = (id: string) => {
  const button = document.getElementById(id)!;
  const { y } = button.getBoundingClientRect();
  const at = { clientX: 50, clientY: y + HEIGHT / 2 };
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, ...at }));
};
const pressAndWait = (id: string) => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(-60_000);
  press(id);
  clock.mockRestore();
  document.getElementById(id)!.ariaDisabled = 'true';
};
const key = (name: string) =>
  document.body.dispatchEvent(new KeyboardEvent('keyup', { key: name, bubbles: true }));

const [ONE, TWO, THREE] = ['One', 'Two', 'Three'] as const;
let app: HTMLElement;
beforeEach(() => {
  app = show([ONE, TWO, THREE]);
});
afterEach(() => document.body.replaceChildren());

test.each<[string, () => void, string[]]>([
  ['by itself takes no press at first', () => press(ONE), ['', '', '']],
  ['by its button takes them wherever that was not', () => press('Close'), [ONE, '', THREE]],
  ['by a slow answer takes them wherever its button was not', () => pressAndWait('Close'), [ONE, '', THREE]],
  ['by a window over it takes them wherever that had its button', () => press('Sure'), ['', TWO, THREE]],
  ['by back takes them all', () => key('Escape'), [ONE, TWO, THREE]],
])('what comes to light as a window goes %s', async (_, cause, free) => {
  const sheet = show(['Title', 'Close']);
  const leave = guardUncovered(sheet);
  const question = show(['Sure']);
  cause();
  question.remove();
  leave();
  sheet.remove();
  expect(met()).toEqual(free);
  const next = show(['Next']);
  expect(met()[0]).toBe('Next');
  next.remove();
  await expect.poll(met).toEqual([ONE, TWO, THREE]);
});

test('what a strip above the page pushes takes no press at first, whether it comes, grows or goes', async () => {
  const foot = show(['Send'], app);
  foot.style.cssText = 'position:absolute;bottom:0;width:100%';
  const metAtFoot = () => document.elementFromPoint(50, innerHeight - HEIGHT / 2)?.id;
  press(ONE);
  const strip = show(['Call'], app);
  const leave = guardPushed(strip);
  await expect.poll(met).toEqual(['', '', '']);
  expect(metAtFoot()).toBe('Send');
  await expect.poll(met).toEqual(['Call', ONE, TWO]);
  strip.style.paddingTop = `${HEIGHT}px`;
  await expect.poll(met).toEqual(['', '', '']);
  await expect.poll(() => met()[1]).toBe('Call');
  leave();
  strip.remove();
  expect([...met(), metAtFoot()]).toEqual(['', '', '', 'Send']);
  await expect.poll(met).toEqual([ONE, TWO, THREE]);
});

test('what comes into the place of a pressed button takes no second tap, and a button that stays takes any', async () => {
  guardPressed();
  const tap = (row: number) => {
    const at = { clientX: 50, clientY: (row + 0.5) * HEIGHT };
    const button = document.elementFromPoint(at.clientX, at.clientY)!;
    button.dispatchEvent(new PointerEvent('click', { bubbles: true, pointerType: 'touch', ...at }));
    return button.id;
  };
  const [one, three] = [ONE, THREE].map((id) => document.getElementById(id)!);
  one!.onclick = () => one!.remove();
  three!.onclick = () => three!.append('!');
  expect([tap(2), tap(2)]).toEqual([THREE, THREE]);
  await expect.poll(() => tap(2)).toBe(THREE);
  expect(tap(0)).toBe(ONE);
  await Promise.resolve();
  expect(met()).toEqual(['', THREE, '']);
  await expect.poll(met).toEqual([TWO, THREE, '']);

  three!.onclick = () => show(['Photo', 'File']);
  tap(1);
  await expect.poll(met).toEqual(['Photo', '', '']);
  await expect.poll(met).toEqual(['Photo', 'File', '']);
});
