import { expect, test } from 'vitest';
import { colors } from '../theme';
import {
  autoAvatarColor,
  autoAvatarGrad,
  avatarGrad,
  avatarLetterColor,
  resolveAvatarColor,
  resolveAvatarGrad,
  senderHue,
} from './avatarColors';

test('a seed gives the same colours on every device', () => {
  expect(autoAvatarColor('abc')).toBe('hsl(251, 68%, 55%)');
  expect(autoAvatarGrad('abc')).toBe('linear-gradient(135deg, hsl(251 68% 60%), hsl(277 70% 50%))');
  expect(senderHue('abc')).toBe(84);
  expect([autoAvatarColor(''), senderHue()]).toEqual(['hsl(135, 68%, 55%)', 120]);
  // Hashed by UTF-16 code unit, not by byte.
  expect(autoAvatarColor('é')).toBe('hsl(100, 68%, 55%)');
});

test('letters on an avatar are dark where white would be hard to read', () => {
  const [white, dark] = [colors.onAccent, colors.bg];
  const letters = [0, 60, 120, 180, 240, 300].map((hue) => avatarLetterColor(`hsl(${hue}, 68%, 55%)`));
  expect(letters).toEqual([white, dark, dark, dark, white, white]);
  expect(['#ff963d', '#727c90'].map(avatarLetterColor)).toEqual([dark, white]);
});

test('a chosen accent wins over the seed; "default" and unknown accents do not', () => {
  expect(resolveAvatarColor('ocean', 'abc')).toBe('#2c90ff');
  expect(resolveAvatarGrad('ocean', 'abc')).toBe(avatarGrad('ocean'));
  for (const accent of [undefined, '', 'default', 'constructor']) {
    expect(resolveAvatarColor(accent, 'abc')).toBe('hsl(251, 68%, 55%)');
  }
  expect(avatarGrad('gone')).toBe(avatarGrad('default'));
});
