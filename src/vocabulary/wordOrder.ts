// The app's lines are English, and the names in them are written in any script.
import { withinLine } from '../platform/locale';
import { readsFromTheRight } from './text';

const LETTERS = '\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc';
/** What may stand between two words of one name. */
const BETWEEN = ` \\p{Extended_Pictographic}\\p{Emoji_Modifier}\\p{Regional_Indicator}\\u200d\\ufe0f\\d'"’“”&.-`;
const WORDS = `[${LETTERS}]+`;
/** A Latin word in such a name. What the app says after a name begins with a small letter or a sign. */
const LATIN_WORD = ` \\p{Lu}(?:\\p{L}|['’-]\\p{Lu})*`;
/** A further name in brackets belongs to the one before it. */
const IN_BRACKETS = `\\([${LETTERS}][${LETTERS}${BETWEEN}]*\\)`;
/**
 * A name that reads from the right, or one that is set apart already. A number behind it is its own only at the end:
 * elsewhere it may be a time or tell how many there are.
 */
const SET_APART = new RegExp(
  `\\u2068[^\\u2069]*\\u2069|${WORDS}(?:${LATIN_WORD}|[${BETWEEN}]+(?:${WORDS}|${IN_BRACKETS}))*(?: \\d+$)?`,
  'gu',
);
/** What only a line of the app has: words from the left, times, and what stands between its parts. */
const OF_LINE = new RegExp(`(?![${LETTERS}])\\p{L}|\\d:\\d|[·—–›•\\u2068]`, 'u');

/** Whether the text is a name in Hebrew or Arabic and nothing else, which reads in its own direction. */
export const isNameFromTheRight = (text: string): boolean => readsFromTheRight(text) && !OF_LINE.test(text);

/**
 * A line of the app whose names in Hebrew or Arabic turn around neither the line nor the times and names beside
 * them. Not for what people write: their sentences have an order of their own.
 */
export const inWordOrder = (line: string): string =>
  readsFromTheRight(line)
    ? line.replace(SET_APART, (part) => (part.startsWith('\u2068') ? part : withinLine(part)))
    : line;
