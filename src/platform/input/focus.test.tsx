import { Pressable } from 'react-native';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { focused, keepFocusOnDisabled, keepPlace, returnFocus } from './focus';

test('when a view closes and nothing had the focus before it, no key typed next is refused', async () => {
  const field = document.createElement('input');
  document.body.append(field);
  returnFocus(document.body);
  await Promise.resolve();
  const space = new KeyboardEvent('keydown', { key: ' ', bubbles: true, cancelable: true });
  expect(field.dispatchEvent(space)).toBe(true);
  field.remove();
});

test('when the focused message or reaction disappears, what stands before it takes the focus', async () => {
  const list = document.body.appendChild(document.createElement('div'));
  list.style.cssText = 'height: 200px; overflow: auto';
  list.innerHTML =
    '<p><a href="#1">One</a></p><p><a href="#2">Two</a><a href="#3">+1</a></p><p><a href="#4">Three</a></p>';
  const stop = keepPlace(list);
  const [one, two, reaction, three] = list.querySelectorAll('a');
  reaction?.focus();
  reaction?.remove();
  await expect.poll(() => document.activeElement).toBe(two);
  two?.parentElement?.remove();
  await expect.poll(() => document.activeElement).toBe(one);
  one?.parentElement?.remove();
  await expect.poll(() => document.activeElement).toBe(three);

  // A list removes rows that were scrolled far away, and the person is reading elsewhere by then.
  three?.insertAdjacentHTML('afterend', '<p style="margin-bottom: 900px"><a href="#5">Four</a></p>');
  list.scrollTop = 900;
  three?.remove();
  await new Promise(requestAnimationFrame);
  expect(document.activeElement).toBe(document.body);
  stop();
  list.remove();
});

const Next = ({ disabled, press }: { readonly disabled: boolean; readonly press: () => void }) => (
  <Pressable role="button" aria-disabled={disabled} disabled={disabled} onPress={press} />
);

test('a button that is disabled keeps the focus, also beneath a sheet, and can’t be pressed', async () => {
  keepFocusOnDisabled();
  const press = vi.fn();
  const { container, rerender } = await render(<Next disabled={false} press={press} />);
  const next = container.querySelector('button')!;
  const nextFrame = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  next.focus();
  await rerender(<Next disabled press={press} />);
  await nextFrame();
  expect(document.activeElement).toBe(next);
  await userEvent.keyboard('{Enter}');

  const before = focused();
  const sheet = document.body.appendChild(document.createElement('button'));
  sheet.focus();
  await rerender(<Next disabled={false} press={press} />);
  await rerender(<Next disabled press={press} />);
  returnFocus(before, sheet);
  sheet.remove();
  await nextFrame();
  expect(document.activeElement).toBe(next);
  await userEvent.keyboard('{Enter}');
  expect(press).not.toHaveBeenCalled();

  await rerender(<Next disabled={false} press={press} />);
  await expect
    .poll(() => userEvent.keyboard('{Enter}').then(() => press.mock.calls.length))
    .toBeGreaterThan(0);
});
