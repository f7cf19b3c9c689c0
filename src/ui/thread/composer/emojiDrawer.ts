/** The emoji below the composer: closed, shown in place of the keyboard, or searched with it. */
export type EmojiDrawerState = 'off' | 'browse' | 'search';

export const emojiDrawerBack = (state: EmojiDrawerState): EmojiDrawerState =>
  state === 'search' ? 'browse' : 'off';

/** Whether the panel below the composer takes care of the bottom inset. */
export const composerSitsFlush = (state: EmojiDrawerState): boolean => state === 'browse';
