import { plural } from './plural';

/** The counter shows once a draft is this close to its limit. */
const TEXT_COUNTER_WITHIN = 200;

export interface TextBudget {
  /** The length of the trimmed text, which is what gets sent. */
  readonly length: number;
  readonly over: number;
  readonly showCounter: boolean;
  /** Where the untrimmed text may be cut so that the rest fits. */
  readonly fitsAt: number;
}

export function textBudget(text: string, limit: number): TextBudget {
  const leading = text.length - text.trimStart().length;
  const length = text.trim().length;
  const over = Math.max(0, length - limit);
  return {
    length,
    over,
    showCounter: length >= limit - TEXT_COUNTER_WITHIN,
    fitsAt: over === 0 ? text.length : surrogateSafeEnd(text, leading + limit),
  };
}

export function textCounterLabel(budget: TextBudget, limit: number): string {
  return `${budget.length} / ${limit}`;
}

export function textOverReason(budget: TextBudget): string | undefined {
  return budget.over === 0
    ? undefined
    : `Too long by ${plural(budget.over, 'character')} — shorten it to send`;
}

/** Letters and marks of right-to-left scripts, or the high surrogate of one. */
const RIGHT_TO_LEFT =
  /[\u0590-\u08ff\u200f\u202b\u202e\u2067\ufb1d-\ufdff\ufe70-\ufefc\ud802\ud803\ud83a\ud83b]/;

/** Whether the text contains letters of a right-to-left script. */
export const readsFromTheRight = (text: string): boolean => RIGHT_TO_LEFT.test(text);

/**
 * Letters of scripts that write words without spaces, or attach endings to them; for a character class of a regular
 * expression with the flag "u".
 */
export const UNSPACED_LETTERS = ['Han', 'Hira', 'Kana', 'Hang', 'Thai', 'Lao', 'Khmr', 'Mymr']
  .map((script) => `\\p{scx=${script}}`)
  .join('');

/** What people type for letters that their keyboard lacks, and that don't come apart into a plain letter and a mark. */
const TYPED_AS: Record<string, string> = { ı: 'i', ł: 'l', ø: 'o', đ: 'd', ß: 'ss', æ: 'ae', œ: 'oe' };

/** Makes texts comparable in a search: "What’s new" equals "WHATS NEW", "café" "cafe", and "Łukasz" "lukasz". */
export const fold = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\p{M}’']/gu, '')
    .replace(/[ıłøđßæœ]/g, (letter) => TYPED_AS[letter]!);

const isDigit = (code: number) => /\p{Nd}/u.test(String.fromCodePoint(code));

/** Replaces the digits of any script with 0 to 9. */
export const plainDigits = (text: string): string =>
  text.replace(/\p{Nd}/gu, (digit) => {
    // Each script has its ten digits in a row, beginning with zero.
    const code = digit.codePointAt(0)!;
    let before = 0;
    while (isDigit(code - before - 1)) before++;
    return String(before % 10);
  });

const BLANK = '[\\s\\u0085\\u115f\\u1160\\u2800\\u3164\\uffa0]';
const GAP = new RegExp(`${BLANK}(?:\\p{Cf}*${BLANK})*`, 'gu');

/** Replaces line breaks and runs of spaces with one space, so that no part can pass for a line by somebody else. */
export const oneLine = (text: string): string => text.replace(GAP, ' ');

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;

/** The nearest position at or before `wantedEnd` that doesn't split a surrogate pair. */
export function surrogateSafeEnd(text: string, wantedEnd: number): number {
  const end = Math.min(Math.max(wantedEnd, 0), text.length);
  return end > 0 && isHighSurrogate(text.charCodeAt(end - 1)) ? end - 1 : end;
}

export function utf8ByteLength(text: string): number {
  let bytes = 0;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    if (unit < 0x80) bytes += 1;
    else if (unit < 0x800) bytes += 2;
    else if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(i + 1))) {
      bytes += 4;
      i++;
    } else bytes += 3; // a lone surrogate is encoded as the replacement character
  }
  return bytes;
}

const OTHER_EDIT_NOTICE = {
  full: 'This edit wasn’t saved — send again.',
  short: 'Not saved — send again',
};

const EDIT_NOTICES = new Map([
  [
    'stale',
    {
      full: 'Your edit wasn’t saved. This message was edited somewhere else since you opened it — send to replace that edit.',
      short: 'Edited elsewhere — send to replace that edit',
    },
  ],
  [
    'too-long',
    {
      full: 'Your edit wasn’t saved. Too long to save — shorten it.',
      short: 'Too long to save — shorten it',
    },
  ],
  [
    'throttled',
    {
      full: 'Your edit wasn’t saved. Too much long text sent just now — wait a moment, then send again.',
      short: 'Too much long text — wait, then send again',
    },
  ],
]);

/** Why an edit was refused. */
export const editRejectedNotice = (reason: string) => EDIT_NOTICES.get(reason) ?? OTHER_EDIT_NOTICE;
