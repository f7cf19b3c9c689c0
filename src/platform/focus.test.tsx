import { expect, test } from 'vitest';
import { returnFocus } from './focus';

test('when a view closes and nothing had the focus before it, no key typed next is refused', async () => {
  const field = document.createElement('input');
  document.body.append(field);
  returnFocus(document.body);
  await Promise.resolve();
  const space = new KeyboardEvent('keydown', { key: ' ', bubbles: true, cancelable: true });
  expect(field.dispatchEvent(space)).toBe(true);
  field.remove();
});
