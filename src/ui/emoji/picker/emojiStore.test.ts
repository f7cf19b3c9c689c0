import { expect, test } from 'vitest';
import { createFakeSecureStore } from '../../../platform/doubles/secureStore';
import { EMOJI_RECENTS_MAX, EmojiStore } from './emojiStore';

const RECENTS = 'rozerivu.emojiRecents.v1';
const TONE = 'rozerivu.emojiSkinTone.v1';
const settled = () => new Promise((resolve) => setTimeout(resolve, 0));

test('an emoji picked moves to the front in its plain form, and the oldest falls out', async () => {
  const storage = createFakeSecureStore();
  const store = new EmojiStore(storage);
  for (let i = 0; i < EMOJI_RECENTS_MAX; i++) store.bumpEmojiRecent(`e${i}`);
  store.bumpEmojiRecent('👍🏿');
  expect(store.bumpEmojiRecent('👍')).toHaveLength(EMOJI_RECENTS_MAX);
  await settled();
  const again = new EmojiStore(storage);
  const recents = await again.loadEmojiRecents();
  expect([recents[0], recents[1], recents.at(-1)]).toEqual(['👍', 'e47', 'e1']);
});

test('emoji picked while the stored ones are being read, or can’t be, are not lost', async () => {
  const storage = createFakeSecureStore({ [RECENTS]: '["🎉","👍"]' });
  storage.broken = true;
  const store = new EmojiStore(storage);
  expect(await store.loadEmojiRecents()).toEqual([]);
  store.bumpEmojiRecent('👍');
  await settled();
  storage.broken = false;
  store.bumpEmojiRecent('🔥');
  await settled();
  expect(store.emojiRecents()).toEqual(['🔥', '👍', '🎉']);
  expect(await storage.get(RECENTS)).toBe('["🔥","👍","🎉"]');
});

test('a skin tone chosen while the stored one is being read is kept', async () => {
  const storage = createFakeSecureStore({ [TONE]: '3' });
  const store = new EmojiStore(storage);
  const loading = store.loadEmojiSkinTone();
  store.setEmojiSkinTone(5);
  expect(await loading).toBe(5);
  expect(await new EmojiStore(storage).loadEmojiSkinTone()).toBe(5);
});

test.each([
  ['{"0":"👍"}', '7', [], 0],
  ['[1,"👍",null]', '-1', ['👍'], 0],
  ['["👍"', 'dark', [], 0],
  ['[]', '3', [], 3],
])('reads the stored recent emoji %j and skin tone %j', async (recents, tone, emoji, skinTone) => {
  const store = new EmojiStore(createFakeSecureStore({ [RECENTS]: recents, [TONE]: tone }));
  await store.loadEmojiPickerState();
  expect([store.emojiRecents(), store.emojiSkinTone()]).toEqual([emoji, skinTone]);
});
