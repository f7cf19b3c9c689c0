import { expect, test } from 'vitest';
import { friendErrorText, isIdentityError } from './friendTexts';

test('refusals read as sentences, whatever the server sends', () => {
  expect([null, '', 'constructor', 'rate-limited', 'not-found'].map(friendErrorText)).toEqual([
    null,
    null,
    'Could not complete that.',
    'Could not complete that.',
    'No one with that handle — check the name and #number.',
  ]);
  expect(['identity-too-soon', 'not-found', ''].map(isIdentityError)).toEqual([true, false, false]);
});
