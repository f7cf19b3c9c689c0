import { expect, test } from 'vitest';
import { isSecretLabel, isSecretUserId, secretLabelOf } from './labels';

test('a user id is bounded in bytes and well formed', () => {
  for (const id of ['u', 'é'.repeat(64), '😀'.repeat(32)]) expect(isSecretUserId(id)).toBe(true);
  for (const id of ['', '€'.repeat(43), 'a'.repeat(129), 'a\ud800', '\udc00a', 7]) {
    expect(isSecretUserId(id)).toBe(false);
  }
});

test.each([
  ['Phone', true],
  [' Phone ', true],
  ['😀'.repeat(40), true],
  ['a'.repeat(41), false],
  ['\u0301a', false],
  ['a\u0301', true],
  ['\u2764\ufe0f', true],
  ['\ufe0f', false],
  ['a \ufe0f', false],
  ['\u2764\ufe0f\ufe0f', false],
  ['a\u200bb', false],
  ['a\u{e0041}', false],
  ['a\ud800', false],
  ['   ', false],
  [null, false],
])('the device label %j counts as valid: %s', (label, valid) => {
  expect(isSecretLabel(label)).toBe(valid);
});

test.each([
  ['  My   phone\u200b', 'My phone'],
  ['a \u200b b', 'a  b'],
  ['\u2764\ufe0f', '\u2764'],
  [`${'a'.repeat(39)} ${'b'.repeat(20)}`, 'a'.repeat(39)],
  ['\u0301a', 'Device'],
  ['\u200b', 'Device'],
  [5, 'Device'],
])('%j becomes the label %j', (value, label) => {
  expect(secretLabelOf(value)).toBe(label);
});
