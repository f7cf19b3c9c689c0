import { expect, test } from 'vitest';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { createPrefs } from './prefs';
import { createRetentionChoices } from './retentionChoice';

test('each account has its own choice of how long the server keeps what it sends', async () => {
  const secureStore = createFakeSecureStore();
  const prefs = createPrefs(secureStore);
  const choices = createRetentionChoices(secureStore, prefs);
  const chosen = async (userId: string) => {
    await choices.follow(userId);
    return prefs.get().defaultRetention;
  };
  expect(await chosen('ada')).toBe('30d');
  choices.choose('ada', '1d');
  expect([await chosen('ben'), await chosen('ada')]).toEqual(['30d', '1d']);
});
