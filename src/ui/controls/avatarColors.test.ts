import { expect, test } from 'vitest';
import {
  autoAvatarColor,
  autoAvatarGrad,
  avatarGrad,
  resolveAvatarColor,
  resolveAvatarGrad,
  senderHue,
} from './avatarColors';

test('a seed has the same colours everywhere', () => {
  expect(autoAvatarColor('abc')).toBe('hsl(251, 68%, 55%)');
  expect(autoAvatarGrad('abc')).toBe('linear-gradient(135deg, hsl(251 68% 60%), hsl(277 70% 50%))');
  expect(senderHue('abc')).toBe(84);
  expect([autoAvatarColor(''), senderHue()]).toEqual(['hsl(135, 68%, 55%)', 120]);
  // Hashed by UTF-16 unit, not by byte.
  expect(autoAvatarColor('é')).toBe('hsl(100, 68%, 55%)');
});

test('a chosen accent wins over the seed; "default" and unknown accents do not', () => {
  expect(resolveAvatarColor('ocean', 'abc')).toBe('#2c90ff');
  expect(resolveAvatarGrad('ocean', 'abc')).toBe(avatarGrad('ocean'));
  for (const accent of [undefined, '', 'default', 'constructor']) {
    expect(resolveAvatarColor(accent, 'abc')).toBe('hsl(251, 68%, 55%)');
  }
  expect(avatarGrad('gone')).toBe(avatarGrad('default'));
});
