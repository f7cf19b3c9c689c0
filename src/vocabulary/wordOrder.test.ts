import { expect, test } from 'vitest';
import { nameWithinLine } from './wordOrder';

test.each([
  ['צוות R&D', '\u200e\u2068צוות R&D\u2069'],
  ['טיול 12/5', '\u200e\u2068טיול 12/5\u2069'],
  ['יוסי כהן, Dana Levi', '\u200e\u2068יוסי כהן\u2069, Dana Levi'],
  ['Dana Levi', 'Dana Levi'],
])('a line of the app contains the name “%s” in its own direction', (name, expected) => {
  expect(nameWithinLine(name)).toBe(expected);
});
