import { expect, test } from 'vitest';
import { animatedEmojiStopFrame, hasAnimatedEmoji, twemojiFilename } from './animated';
import { EMOJI_BY_CHAR, EMOJIS, EMOJIS_BY_GROUP, searchEmoji } from './catalogue';
import { EMOJI_GROUP_ICONS } from './pickerIcons';
import { detectEmojiQuery } from './shortcodes';
import { applySkinTone, asSkinTone, SKIN_TONE_SWATCH, stripSkinTone, supportsSkinTone } from './skinTone';

const chars = (query: string, limit?: number) => searchEmoji(query, limit).map((entry) => entry.char);

test('each tab of the emoji table has entries, and each emoji has valid names', () => {
  // The tab of the symbols shows a heart, which the table lists among the smileys (0).
  const groups = EMOJI_GROUP_ICONS.map((icon) => EMOJI_BY_CHAR.get(icon)?.group);
  expect(groups).toEqual([0, 1, 2, 3, 4, 5, 6, 0, 8]);
  expect(EMOJIS_BY_GROUP.flat()).toEqual(EMOJIS);
  expect(EMOJIS.filter((entry) => !entry.names.every((name) => /^[a-z0-9_+-]+$/.test(name)))).toEqual([]);
  expect(EMOJI_BY_CHAR.has('\u{1F3FB}')).toBe(false);
  expect(EMOJI_BY_CHAR.get('\u{1F44D}')?.names).toEqual(['thumbsup', '+1', 'thumbs_up']);
});

test('search ranks names before keywords and short words before long ones', () => {
  expect(chars(' +1 ')[0]).toBe('\u{1F44D}');
  expect(chars('HEART', 64)).toEqual(chars('heart', 64));
  expect(chars('heart')[0]).toBe('\u2764\uFE0F');
  const lo = chars('lo', 999);
  expect(lo.indexOf('\u{1F512}')).toBeLessThan(lo.indexOf('\u{1F602}')); // named "lock"; keyword "lol"
  expect(lo.indexOf('\u{1F602}')).toBeLessThan(lo.indexOf('\u2764\uFE0F')); // keyword "love"
  expect(chars('  ')).toEqual([]);
  expect(
    ['Thumbs up', 'hello', 'high five', 'happy birthday', 'thank you'].map((query) => chars(query)[0]),
  ).toEqual(['\u{1F44D}', '\u{1F44B}', '\u270B', '\u{1F382}', '\u{1F64F}']);
});

test.each([
  ['hi :Sm', 6, { query: 'sm', start: 3 }],
  [':+1 later', 3, { query: '+1', start: 0 }],
  ['hi:sm', 5, null],
  ['hi :s', 5, null],
  ['hi sm', 5, null],
  ['', 0, null],
])('a shortcode is being typed in %j at %i', (text, caret, query) =>
  expect(detectEmojiQuery(text, caret)).toEqual(query),
);

test('skin tones go on, change and come off', () => {
  for (const base of [
    '\u{1F44B}',
    SKIN_TONE_SWATCH,
    '\u261D\uFE0F',
    '\u{1F575}\uFE0F\u200D\u2642\uFE0F',
    '\u{1F46B}',
  ]) {
    const dark = applySkinTone(applySkinTone(base, 1), 5);
    expect(dark).toContain('\u{1F3FF}');
    expect(dark).not.toContain('\u{1F3FF}\uFE0F');
    expect([stripSkinTone(dark), applySkinTone(dark, 0)]).toEqual([base, base]);
    expect(supportsSkinTone(dark)).toBe(true);
  }
  expect(applySkinTone('\u{1F600}', 3)).toBe('\u{1F600}');
  // Has skin tones only since lately: many phones would draw two people and a brown square.
  expect(applySkinTone('\u{1F46F}', 3)).toBe('\u{1F46F}');
  expect([6, -1, 2.5, '3', undefined, 4].map(asSkinTone)).toEqual([0, 0, 0, 0, 0, 4]);
});

test('animations are found by the name of their picture', () => {
  expect(twemojiFilename('\u2764\uFE0F')).toBe('2764');
  expect(twemojiFilename('\u2764\uFE0F\u200D\u{1F525}')).toBe('2764-fe0f-200d-1f525');
  expect(['\u{1F602}', '\u{1F44D}\u{1F3FB}', 'a', '\u{1F1F3}\u{1F1F1}'].map(hasAnimatedEmoji)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

const rest = (tm: unknown) => [{ cm: 'x', tm: 1 }, null, { cm: ' Rest ', tm }];
test.each([
  [{ fr: 30, op: 90, markers: rest(45) }, 45],
  [{ fr: 30, op: 90, markers: rest(10) }, 0],
  [{ fr: 30, op: 90, markers: rest(90) }, 0],
  [{ markers: rest(30) }, 30],
  [{ markers: rest('30') }, 0],
  [{ markers: {} }, 0],
  [null, 0],
])('the animation %j rests at %i', (animation, frame) =>
  expect(animatedEmojiStopFrame(animation)).toBe(frame),
);
