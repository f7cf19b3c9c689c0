/** The emoji below the composer: not there, in place of the keyboard, or found by typing on it. */
export type EmojiDrawerState = 'off' | 'browse' | 'search';

export const emojiDrawerBack = (state: EmojiDrawerState): EmojiDrawerState =>
  state === 'search' ? 'browse' : 'off';

/** Whether the panel below the composer takes care of the bottom inset. */
export const composerSitsFlush = (state: EmojiDrawerState): boolean => state === 'browse';
