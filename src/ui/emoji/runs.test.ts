import { expect, test } from 'vitest';
import { emojiOnlyCount, isSingleEmoji, jumboTier, splitEmojiRuns } from './runs';

const FAMILY = '\u{1F468}\u200D\u{1F469}\u200D\u{1F467}';
const FLAGS = '\u{1F1F3}\u{1F1F1}\u{1F1E7}\u{1F1EA}';

/** The runs of a text, those of emoji in brackets. */
const shown = (text: string) =>
  splitEmojiRuns(text)
    .map((run) => (run.emoji ? `[${run.text}]` : run.text))
    .join('|');

test.each([
  ['', ''],
  ['Plain “text” – 中文 7', 'Plain “text” – 中文 7'],
  ['Hi\u{1F44B}\u{1F3FD}!', 'Hi|[\u{1F44B}\u{1F3FD}]|!'],
  [`${FLAGS} a`, `[${FLAGS}]| a`],
  ['\u{1F1F3}a', '\u{1F1F3}a'],
  ['7\uFE0F\u20E3 of 7', '[7\uFE0F\u20E3]| of 7'],
  [`x${FAMILY}\u{1F600}`, `x|[${FAMILY}\u{1F600}]`],
  ['\u{1F469}\u200D\u{1F9B0} \u{1F9B0}', '[\u{1F469}\u200D\u{1F9B0}]| \u{1F9B0}'],
  ['\u{1F600}\u200D', '[\u{1F600}]|\u200D'],
])('splits %j into its runs', (text, runs) => expect(shown(text)).toBe(runs));

test.each([
  ['', 0],
  [' \n', 0],
  [FLAGS, 2],
  ['\u{1F1F3} \u{1F1F1}', 0],
  [`${FAMILY} \u{1F44B}\u{1F3FD}\n7\uFE0F\u20E3`, 3],
  ['\u{1F469}\u200D\u{1F9B0}', 1],
  ['7', 0],
  ['\u{1F600}a', 0],
  ['\u{1F600}'.repeat(8), 8],
  ['\u{1F600}'.repeat(9), 0],
])('counts the emoji of %j', (text, count) => expect(emojiOnlyCount(text, 8)).toBe(count));

test('tells a single emoji and the size of a few', () => {
  // The last code point is reserved for a future emoji.
  const single = [' \u{1F600} ', FAMILY, '7\uFE0F\u20E3', FLAGS.slice(0, 4), '\u{1FAFF}'];
  expect(single.filter((text) => !isSingleEmoji(text))).toEqual([]);
  expect(['', 'a', '7', '\u{1F600}\u{1F600}', '\u{1F600}a', FLAGS].filter(isSingleEmoji)).toEqual([]);
  expect([1, 3, 4, 6, 7].map(jumboTier)).toEqual(['lg', 'lg', 'md', 'md', 'sm']);
});
