// Spares the parser texts without markup, and those that would keep it busy for too long.

const MARKUP =
  /[*_~`[<|\\]|&[#a-z\d]+;|^[ \t]*(?:[#>+=-]|:-|\d{1,9}[.)])|^(?: {4}|\t)|https?:\/\/|www\.|[\w.+-]@[\w-]/im;

/** Spares the parser ordinary messages. May find markup where there is none, but never misses any. */
export const isPlainText = (text: string, hasMentions: boolean): boolean =>
  !(hasMentions && text.includes('@')) && !MARKUP.test(text);

export interface Fence {
  /** The same character, three times or more. */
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

/** Removes only lines that are surely code. Code inside a list stays, since it may end before its closing line. */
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

// What costs the parser time, addresses as much as delimiters. Each pair in a long row of delimiters counts, since it
// may open an element of its own.
const DELIMITER = /^[ \t]*(?:[#>+=-]|\d{1,9}[.)])|([*_~])\1?|`+|[|[\]<>&\\]|https?:|www\.|\w@\w| {2}$/gm;
/** A list begun within a quote or another list, on the same line. */
const INNER_LIST = /(?<=^[ \t>*+\-\d.)]{1,30})(?:[-+]|\d{1,9}[.)])(?=[ \t])/gm;
/** A quote that begins after a blank line costs twice as much as one more line of the same quote. */
const NEW_QUOTE = /\n[ \t]*\n[ \t]*>/g;
const countDelimiters = (text: string) =>
  [DELIMITER, INNER_LIST, NEW_QUOTE].reduce((sum, sign) => sum + (text.match(sign)?.length ?? 0), 0);

// The parser's time grows with the square of the number of delimiters. A dense message has some fifty.
const MAX_DELIMITERS = 300;
const MAX_DELIMITERS_IN_ALL = 400;
const MAX_DELIMITERS_WITH_CODE = 1000;
const MAX_LINES = 2000;
/** The parser splits the text at each tab. */
const MAX_TABS = 5000;

// Lines that continue a list item or a quote without its sign. The parser compares each with all that stands there
// already.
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

// After an address, the parser searches for its end anew from each of these characters.
const ADDRESS = /https?:|www\./i;
const LONG_TRAIL = /[!"'()*,.:;<?\]_~]{100}/;

// The parser goes over a text in brackets again and again.
const LONG_LABEL = /\[[^\]]{2000}/;

export function tooManyDelimiters(text: string): boolean {
  if (LONG_TRAIL.test(text) && ADDRESS.test(text)) return true;
  const count = countDelimiters(text);
  const lines = text.split('\n', MAX_LINES + 1);
  if (count > MAX_DELIMITERS_WITH_CODE || lines.length > MAX_LINES || tooManyLazyLines(lines)) return true;
  if (LONG_LABEL.test(text) || text.split('\t', MAX_TABS + 1).length > MAX_TABS) return true;
  // A longer text may have more delimiters.
  const most = Math.min(Math.max(MAX_DELIMITERS, text.length / 8), MAX_DELIMITERS_IN_ALL);
  return count > most && countDelimiters(withoutFencedCode(text)) > most;
}

// How many characters, and how many lines, cost the parser as much as one delimiter.
const CHARS_PER_DELIMITER = 50;
const LINES_PER_DELIMITER = 3;
/** If one text has this many delimiters, each costs twice as much. */
const CROWD = 200;

/** Limits what the pieces of one text cost the parser together. */
export class MarkupBudget {
  constructor(private left: number) {}

  /** Returns false, and spends nothing, if the text would cost more than is left. */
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

/** An empty code fence stays as typed, since it would be drawn as an empty box. */
export function isEmptyCodeFence(text: string): boolean {
  const [opener = '', ...rest] = text.trim().split('\n');
  const fence = openedFence(opener);
  if (!fence) return false;
  const inside = rest.join('\n').trim();
  return inside === '' || closesFence(inside, fence);
}
