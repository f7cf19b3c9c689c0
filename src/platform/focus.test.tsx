import { expect, test } from 'vitest';
import { returnFocus } from './focus';

test('what closes when nothing had the focus before it takes no key from what is written next', async () => {
  const field = document.createElement('input');
  document.body.append(field);
  returnFocus(document.body);
  await Promise.resolve();
  const space = new KeyboardEvent('keydown', { key: ' ', bubbles: true, cancelable: true });
  expect(field.dispatchEvent(space)).toBe(true);
  field.remove();
});
