// Keeps the word order of the app's English lines when they contain names from right-to-left scripts.
import { withinLine } from '../platform/locale';
import { readsFromTheRight } from './text';

const LETTERS = '\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc';
/** Characters that may stand between two words of one name. */
const BETWEEN = ` \\p{Extended_Pictographic}\\p{Emoji_Modifier}\\p{Regional_Indicator}\\u200d\\ufe0f\\d'"’“”&.-`;
const WORDS = `[${LETTERS}]+`;
/** A Latin word within a right-to-left name. It begins with a capital; the app's own words after a name don't. */
const LATIN_WORD = ` \\p{Lu}(?:\\.?[\\p{L}\\d]|['’&/-]\\p{Lu})*`;
/** A further name in brackets belongs to the one before it. */
const IN_BRACKETS = `\\([${LETTERS}][${LETTERS}${BETWEEN}]*\\)`;
/**
 * A right-to-left name, or a part that is isolated already. A number after a name belongs to it only at the end of the
 * line: elsewhere it may be a time or a count.
 */
const SET_APART = new RegExp(
  `\\u2068[^\\u2069]*\\u2069|${WORDS}(?:${LATIN_WORD}|[${BETWEEN}]+(?:${WORDS}|${IN_BRACKETS}))*(?: \\d+$)?`,
  'gu',
);
/** Occurs only in lines of the app, never in a bare name: left-to-right words, times and separators. */
const OF_LINE = new RegExp(`(?![${LETTERS}])\\p{L}|\\d:\\d|[·—–›•\\u2068]`, 'u');

/** Whether the text is nothing but a name in Hebrew or Arabic, which keeps its own direction. */
export const isNameFromTheRight = (text: string): boolean =>
  readsFromTheRight(text) && !OF_LINE.test(text.replace(SET_APART, ''));

/**
 * Isolates the names in Hebrew or Arabic in a line of the app, so that they reorder neither the line nor the times and
 * names beside them. Not for what people write: their sentences have their own direction.
 */
export const inWordOrder = (line: string): string =>
  readsFromTheRight(line)
    ? line.replace(SET_APART, (part) => (part.startsWith('\u2068') ? part : withinLine(part)))
    : line;

/** The name of a conversation, which may be a list of names, for use in a line of the app. */
export const nameWithinLine = (name: string): string =>
  isNameFromTheRight(name) ? withinLine(name) : inWordOrder(name);
