// What keeps the parser from texts that need none, or that would keep it busy for too long.

const MARKUP =
  /[*_~`[<|\\]|&[#a-z\d]+;|^[ \t]*(?:[#>+=-]|:-|\d{1,9}[.)])|^(?: {4}|\t)|https?:\/\/|www\.|[\w.+-]@[\w-]/im;

/** Spares the parser the ordinary message. May call a text marked-up that is not, never the reverse. */
export const isPlainText = (text: string, hasMentions: boolean): boolean =>
  !(hasMentions && text.includes('@')) && !MARKUP.test(text);

export interface Fence {
  /** One character, three times or more. */
  readonly run: string;
  readonly openingLine: string;
}

const FENCE_OPENER = /^ {0,3}(?:(`{3,})[^`]*|(~{3,}).*)$/s;
const FENCE_CLOSER = /^ {0,3}(`{3,}|~{3,})[ \t]*$/;

export function openedFence(line: string): Fence | undefined {
  const match = FENCE_OPENER.exec(line);
  const run = match?.[1] ?? match?.[2];
  return run === undefined ? undefined : { run, openingLine: line };
}

export const closesFence = (line: string, { run }: Fence): boolean =>
  FENCE_CLOSER.exec(line)?.[1]?.startsWith(run) === true;

/** Leaves out only what is surely code; a fence inside of a list may end before its closing line. */
function withoutFencedCode(text: string): string {
  let fence: Fence | undefined;
  return text
    .split('\n')
    .filter((line) => {
      if (fence) {
        if (closesFence(line, fence)) fence = undefined;
        return false;
      }
      const opened = openedFence(line);
      if (opened && line.startsWith(opened.run)) fence = opened;
      return true;
    })
    .join('\n');
}

// Six quotes or lists begun on one line cost the parser far more than six lines; twelve lists inside of one
// another leave no room to draw in.
const DEEP_LINE = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))){6}/m;
const DEEP_INDENT = /^[ \t]{24,}(?:[-+*]|\d{1,9}[.)])[ \t]/m;

export const tooDeeplyNested = (text: string): boolean =>
  DEEP_LINE.test(text) || (DEEP_INDENT.test(text) && DEEP_INDENT.test(withoutFencedCode(text)));

// Addresses cost as much as delimiters do. A long run of them is many: each pair may open an element of its own.
const DELIMITER = /^[ \t]*(?:[#>+=-]|\d{1,9}[.)])|([*_~])\1?|`+|[|[\]<>&\\]|https?:|www\.|\w@\w| {2}$/gm;
/** A list begun within a quote or another list, on the same line. */
const INNER_LIST = /(?<=^[ \t>*+\-\d.)]{1,30})(?:[-+]|\d{1,9}[.)])(?=[ \t])/gm;
/** A quote that goes on with none before it costs twice as much as one more line of the same. */
const NEW_QUOTE = /\n[ \t]*\n[ \t]*>/g;
const countDelimiters = (text: string) =>
  [DELIMITER, INNER_LIST, NEW_QUOTE].reduce((sum, sign) => sum + (text.match(sign)?.length ?? 0), 0);

// The parser's time grows with the square of these. A dense message holds some fifty delimiters.
const MAX_DELIMITERS = 300;
const MAX_DELIMITERS_IN_ALL = 400;
const MAX_DELIMITERS_WITH_CODE = 1000;
const MAX_LINES = 2000;
/** The parser cuts the text at each of them. */
const MAX_TABS = 5000;

// A line that goes on with an item or a quote, and doesn't say so, is held against all that stands there already.
const MAX_LAZY_LINES = 500;
const CONTAINER = /^[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]|$))/;

function tooManyLazyLines(lines: readonly string[]): boolean {
  let isInside = false;
  let count = 0;
  for (const line of lines) {
    if (CONTAINER.test(line)) isInside = true;
    else if (line.trim() === '') isInside = false;
    else if (isInside && ++count > MAX_LAZY_LINES) return true;
  }
  return false;
}

// What ends an address is looked for anew from each of the characters that may follow one.
const ADDRESS = /https?:|www\./i;
const LONG_TRAIL = /[!"'()*,.:;<?\]_~]{100}/;

// Whatever stands between brackets is gone over again and again.
const LONG_LABEL = /\[[^\]]{2000}/;

export function tooManyDelimiters(text: string): boolean {
  if (LONG_TRAIL.test(text) && ADDRESS.test(text)) return true;
  const count = countDelimiters(text);
  const lines = text.split('\n', MAX_LINES + 1);
  if (count > MAX_DELIMITERS_WITH_CODE || lines.length > MAX_LINES || tooManyLazyLines(lines)) return true;
  if (LONG_LABEL.test(text) || text.split('\t', MAX_TABS + 1).length > MAX_TABS) return true;
  // A longer text has more room for them.
  const most = Math.min(Math.max(MAX_DELIMITERS, text.length / 8), MAX_DELIMITERS_IN_ALL);
  return count > most && countDelimiters(withoutFencedCode(text)) > most;
}

// As much plain text, and as many lines, cost the parser as one delimiter does.
const CHARS_PER_DELIMITER = 50;
const LINES_PER_DELIMITER = 3;
/** So many in one text cost twice as much each. */
const CROWD = 200;

/** Limits what the pieces of one text cost the parser together. */
export class MarkupBudget {
  constructor(private left: number) {}

  /** False when the text would cost more than is left; then it costs nothing. */
  spend(text: string): boolean {
    const lines = text.split('\n').length;
    const count = countDelimiters(text);
    const delimiters = count * (1 + count / CROWD);
    const cost = delimiters + text.length / CHARS_PER_DELIMITER + lines / LINES_PER_DELIMITER;
    if (cost > this.left) return false;
    this.left -= cost;
    return true;
  }
}

/** A fence with nothing in it would be drawn as an empty box: better what was typed. */
export function isEmptyCodeFence(text: string): boolean {
  const [opener = '', ...rest] = text.trim().split('\n');
  const fence = openedFence(opener);
  if (!fence) return false;
  const inside = rest.join('\n').trim();
  return inside === '' || closesFence(inside, fence);
}
