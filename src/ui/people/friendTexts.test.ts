import { expect, test } from 'vitest';
import { friendErrorText, isIdentityError } from './friendTexts';

test('every refusal code has a sentence, unknown ones too', () => {
  expect([null, '', 'constructor', 'rate-limited', 'not-found'].map(friendErrorText)).toEqual([
    null,
    null,
    'Could not complete that.',
    'Could not complete that.',
    'No one with that handle — check the name and #number.',
  ]);
  expect(['identity-too-soon', 'not-found', ''].map(isIdentityError)).toEqual([true, false, false]);
});
