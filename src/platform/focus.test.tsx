import { expect, test } from 'vitest';
import { inheritFocus, keepPlace, returnFocus } from './focus';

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

test('when the focused button is disabled, the view takes the focus', async () => {
  const view = document.body.appendChild(document.createElement('div'));
  view.innerHTML = '<button>Next</button>';
  const stop = inheritFocus(view, view);
  const next = view.querySelector('button')!;
  next.focus();
  next.disabled = true;
  await expect.poll(() => document.activeElement).toBe(view);
  stop();
  view.remove();
});
