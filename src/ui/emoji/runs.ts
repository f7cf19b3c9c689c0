// Finds the emoji in running text. Kept small and fast: every text of the app goes through it.
import { KEYCAP_STARTER_CODES, STARTER_RANGES } from './generated/starters';

export type EmojiRun = { readonly emoji: boolean; readonly text: string };
export type JumboTier = 'lg' | 'md' | 'sm';

/** A message of up to this many emoji and nothing else is drawn large. */
export const JUMBO_MAX = 8;

const ZWJ = 0x200d;
const SELECTOR = 0xfe0f;
const KEYCAP = 0x20e3;
/** A text whose code units are all lower has no emoji. That settles Latin text without a look into the table. */
const LOWEST = 0x203c;

const EMOJI_STARTERS = new Set<number>();
for (let i = 0; i < STARTER_RANGES.length; i += 2) {
  for (let c = STARTER_RANGES[i]!; c <= STARTER_RANGES[i + 1]!; c++) EMOJI_STARTERS.add(c);
}
const KEYCAP_STARTERS = new Set(KEYCAP_STARTER_CODES);
const BLANKS = new Set([0x20, 0x09, 0x0a, 0x0d, 0xa0, 0x200b]);

const isRegional = (c: number) => c >= 0x1f1e6 && c <= 0x1f1ff;
const isHair = (c: number) => c >= 0x1f9b0 && c <= 0x1f9b3;
const isModifier = (c: number) =>
  c === SELECTOR ||
  c === 0xfe0e ||
  c === KEYCAP ||
  (c >= 0x1f3fb && c <= 0x1f3ff) ||
  (c >= 0xe0020 && c <= 0xe007f);

function mightContainEmoji(text: string): boolean {
  for (let i = 0; i < text.length; i++) {
    if (text.charCodeAt(i) < LOWEST) continue;
    const c = text.codePointAt(i)!;
    if (c > 0xffff) i++;
    // A keycap begins with a plain digit; only what follows makes it an emoji.
    if (EMOJI_STARTERS.has(c) || isRegional(c) || c === SELECTOR || c === KEYCAP) return true;
  }
  return false;
}

/** The position after everything that belongs to the emoji before `j`, such as a skin tone or a joined emoji. */
function absorbCluster(codes: readonly number[], j: number): number {
  for (;;) {
    const c = codes[j];
    if (c === undefined) return j;
    if (c === ZWJ) {
      const next = codes[j + 1];
      if (next === undefined) return j;
      const joins = EMOJI_STARTERS.has(next) || KEYCAP_STARTERS.has(next) || isHair(next) || isRegional(next);
      if (!joins) return j;
      j += 2;
    } else if (isModifier(c)) j++;
    else return j;
  }
}

/** The position after the emoji that begins at `i`, or `i` when none does. */
function emojiEnd(codes: readonly number[], i: number): number {
  const c = codes[i];
  const next = codes[i + 1];
  if (c === undefined) return i;
  if (isRegional(c)) return next !== undefined && isRegional(next) ? absorbCluster(codes, i + 2) : i;
  if (EMOJI_STARTERS.has(c)) return absorbCluster(codes, i + 1);
  if (KEYCAP_STARTERS.has(c) && (next === SELECTOR || next === KEYCAP)) return absorbCluster(codes, i + 1);
  return i;
}

export function splitEmojiRuns(text: string): readonly EmojiRun[] {
  if (!text) return [];
  if (!mightContainEmoji(text)) return [{ emoji: false, text }];
  const chars = [...text];
  const codes = chars.map((char) => char.codePointAt(0)!);
  const runs: EmojiRun[] = [];
  let start = 0;
  const close = (end: number, emoji: boolean) => {
    if (end > start) runs.push({ emoji, text: chars.slice(start, end).join('') });
    start = end;
  };
  for (let i = 0; i < codes.length; ) {
    let end = i;
    for (let next = emojiEnd(codes, end); next > end; next = emojiEnd(codes, end)) end = next;
    if (end === i) i++;
    else {
      close(i, false);
      close(end, true);
      i = end;
    }
  }
  close(codes.length, false);
  return runs;
}

/** Counts the emoji of a text that has nothing else but blanks; 0 for any other text and for more than `max` emoji. */
export function emojiOnlyCount(text: string, max = 30): number {
  let count = 0;
  let afterJoiner = false;
  let halfFlag = false;
  let awaitsKeycap = false;
  for (const char of text) {
    const c = char.codePointAt(0)!;
    if (awaitsKeycap) {
      if (c !== SELECTOR && c !== KEYCAP) return 0;
      awaitsKeycap = false;
      afterJoiner = false;
      count++;
    } else if (isRegional(c)) {
      if (halfFlag) count++;
      halfFlag = !halfFlag;
      afterJoiner = false;
    } else if (halfFlag) return 0;
    else if (BLANKS.has(c)) afterJoiner = false;
    else if (EMOJI_STARTERS.has(c)) {
      if (!afterJoiner) count++;
      afterJoiner = false;
    } else if (c === ZWJ || isModifier(c)) afterJoiner = c === ZWJ;
    else if (isHair(c) && afterJoiner) afterJoiner = false;
    else if (KEYCAP_STARTERS.has(c)) awaitsKeycap = true;
    else return 0;
    if (count > max) return 0;
  }
  return halfFlag || awaitsKeycap ? 0 : count;
}

// Unicode gives this property also to the code points that it reserves for future emoji.
const PICTURE = '\\p{Extended_Pictographic}[\\ufe0e\\ufe0f]?\\p{Emoji_Modifier}?';
const ONE_EMOJI = new RegExp(
  `^(?:\\p{Regional_Indicator}{2}|[#*\\d]\\ufe0f?\\u20e3|${PICTURE}(?:\\u200d${PICTURE}){0,5}[\\u{e0020}-\\u{e007f}]{0,8})$`,
  'u',
);

/** Also recognises emoji that are newer than the app's own table. */
export const isSingleEmoji = (text: string): boolean => ONE_EMOJI.test(text.trim());

export const jumboTier = (count: number): JumboTier => (count <= 3 ? 'lg' : count <= 6 ? 'md' : 'sm');
