import { expect, test } from 'vitest';
import { codeToVk, isControllerVk, isExtendedCode } from './keyCodes';

test.each([
  ['KeyA', 65],
  ['KeyZ', 90],
  ['Digit9', 57],
  ['Numpad0', 96],
  ['F12', 123],
  ['Enter', 13],
  ['NumpadEnter', 13],
  ['Quote', 222],
  ['F13', undefined],
  ['A', undefined],
])('%s has the code %s', (code, vk) => expect(codeToVk(code)).toBe(vk));

test('only what a controller may press is taken', () => {
  expect([13, 44, 160, 16, 0].map(isControllerVk)).toEqual([true, true, true, false, false]);
  expect([isExtendedCode('NumpadEnter'), isExtendedCode('Enter')]).toEqual([true, false]);
});
