import { expect, test } from 'vitest';
import { DEFAULT_PREFS, parsePrefs } from './prefs';

test.each([null, '', '{', '[]', '7', 'null', '{"defaultRetention":"7d","other":1}'])(
  'the stored preferences %j give the defaults',
  (stored) => expect(parsePrefs(stored)).toEqual(DEFAULT_PREFS),
);

test('a damaged preference takes its default and leaves the others', () => {
  const stored = { messageNotifications: 'false', speakerByDefault: true, defaultRetention: 'direct' };
  expect(parsePrefs(JSON.stringify(stored))).toEqual({
    ...DEFAULT_PREFS,
    speakerByDefault: true,
    defaultRetention: 'direct',
  });
});
