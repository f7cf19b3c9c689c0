import { expect, test } from 'vitest';
import { prefsStore } from '../state/stores/prefsCache';
import { chooseRetention, followRetentionOf } from './retentionChoice';

test('how long things are kept is the choice of whoever sends them', async () => {
  const chosen = async (userId: string) => {
    await followRetentionOf(userId);
    return prefsStore.get().defaultRetention;
  };
  expect(await chosen('ada')).toBe('30d');
  chooseRetention('ada', '1d');
  expect([await chosen('ben'), await chosen('ada')]).toEqual(['30d', '1d']);
});
