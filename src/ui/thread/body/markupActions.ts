// The actions of the format bar. What they write must be parsed as that markup, wherever the selection begins and ends.
import { parseUrl } from '../../../platform/network/url';
import { PLAIN_STARS } from './typedText';

export interface MarkupEdit {
  readonly text: string;
  /** The selection, before an action or after it. */
  readonly start: number;
  readonly end: number;
}

export type FormatId =
  'bold' | 'italic' | 'underline' | 'strike' | 'code' | 'codeblock' | 'quote' | 'spoiler' | 'link';

type MarkupAction = (edit: MarkupEdit) => MarkupEdit;

interface Range {
  readonly from: number;
  readonly to: number;
}

/** Inserted and selected if nothing was selected, so that typing replaces it. */
const SAMPLE = 'text';
const SAMPLE_URL = 'https://example.com';

const isWord = (unit: string | undefined) => unit !== undefined && /[\p{L}\p{N}]/u.test(unit);
const isBlank = (unit: string | undefined) => unit === undefined || /\s/.test(unit);
const isPunctuation = (unit: string | undefined) => unit !== undefined && /[\p{P}\p{S}]/u.test(unit);

function trimmed(text: string, { from, to }: Range): Range {
  const piece = text.slice(from, to);
  const start = from + piece.length - piece.trimStart().length;
  return { from: start, to: Math.max(start, from + piece.trimEnd().length) };
}

const BLOCK_PREFIX = /^(?:\s|>|(?:[-+*]|\d{1,9}[.)])\s+(?:\[[ x]\]\s+)?|#{1,6}\s+)*/i;

/** The selected text of each paragraph, heading and list item: inline markup can't reach past one. */
function paragraphsIn(text: string, range: Range): Range[] {
  const found: Range[] = [];
  let from = range.from;
  let joins = false;
  for (const line of text.slice(range.from, range.to).split('\n')) {
    const startsLine = from === 0 || text[from - 1] === '\n';
    const prefix = startsLine ? (BLOCK_PREFIX.exec(line)?.[0] ?? '') : '';
    const piece = trimmed(text, { from: from + prefix.length, to: from + line.length });
    const last = found.at(-1);
    if (piece.from < piece.to) {
      if (joins && last && prefix.trim() === '') found[found.length - 1] = { from: last.from, to: piece.to };
      else found.push(piece);
    }
    joins = piece.from < piece.to && !prefix.includes('#');
    from += line.length + 1;
  }
  return found;
}

const selectionOf = ({ text, start, end }: MarkupEdit): Range =>
  trimmed(text, { from: Math.min(start, end), to: Math.max(start, end) });

function wordAround(text: string, at: number): Range {
  let [from, to] = [at, at];
  if (!isWord(text[at - 1]) || !isWord(text[at])) return { from, to };
  while (isWord(text[from - 1])) from--;
  while (isWord(text[to])) to++;
  return { from, to };
}

interface Replacement extends Range {
  readonly text: string;
  /** The new selection, counted from the start of `text`. */
  readonly select: Range;
}

/** Applies the replacements, which have to be in order, and selects from the first to the last. */
function rewritten(text: string, replacements: readonly Replacement[]): MarkupEdit {
  let out = '';
  let done = 0;
  let selection: { start: number; end: number } | undefined;
  for (const { from, to, text: piece, select } of replacements) {
    out += text.slice(done, from);
    selection = { start: selection?.start ?? out.length + select.from, end: out.length + select.to };
    out += piece;
    done = to;
  }
  return { text: out + text.slice(done), ...(selection ?? { start: done, end: done }) };
}

/** Counts how often the character stands on both sides of the range, just outside or just inside. */
function marksAround(text: string, { from, to }: Range, char: string): Range & { readonly count: number } {
  let outside = 0;
  while (text[from - outside - 1] === char && text[to + outside] === char) outside++;
  let inside = 0;
  while (from + inside < to - inside - 1 && text[from + inside] === char && text[to - inside - 1] === char) {
    inside++;
  }
  return { from: from - outside, to: to + outside, count: outside + inside };
}

/** Whether a mark can begin or end between these two characters. `within` is the one inside the marked text. */
function canStand(mark: string, beyond = ' ', within = ''): boolean {
  if (PLAIN_STARS.test(beyond + mark + within)) return false;
  if (isBlank(beyond) || isPunctuation(beyond)) return true;
  return !(mark === '__' || isPunctuation(within));
}

function markable(text: string, range: Range, mark: string): Range {
  let { from, to } = range;
  // An emoji is made of several units.
  const characters = new Intl.Segmenter().segment(text);
  const isTorn = (at: number) => (characters.containing(at)?.index ?? at) < at;
  // "Kolleg*innen" is one word.
  const isPlain = (at: number) => PLAIN_STARS.test(text.slice(at - 1, at + 2));
  const isOpen = (at: number) => text[at - 1] !== '\\' && canStand(mark, text[at - 1], text[at]);
  while (!isOpen(from) || isPlain(from - 1) || isTorn(from)) from--;
  while (!canStand(mark, text[to], text[to - 1]) || isPlain(to) || isTorn(to)) to++;
  return { from, to };
}

const endsInEscape = (text: string) => /(?:^|[^\\])(?:\\\\)*\\$/.test(text);

function inline(mark: string): MarkupAction {
  const char = mark.charAt(0);
  const isMarked = (count: number) => (mark === '*' ? count % 2 === 1 : count >= mark.length);
  return (edit) => {
    const { text } = edit;
    const chosen = selectionOf(edit);
    const range = chosen.from < chosen.to ? chosen : wordAround(text, chosen.from);
    if (range.from === range.to) return sample(text, range.from, mark);

    const ranges = paragraphsIn(text, range).map((piece) => {
      if (char === '|') return piece;
      const { from, to, count } = marksAround(text, piece, char);
      return markable(text, isMarked(count) ? { from: from + count, to: to - count } : piece, mark);
    });
    const marked = ranges.map((piece) => marksAround(text, piece, char));
    if (marked.every(({ count }) => isMarked(count))) {
      return rewritten(
        text,
        marked.map(({ from, to }) => {
          const bare = text.slice(from + mark.length, to - mark.length);
          return { from, to, text: bare, select: { from: 0, to: bare.length } };
        }),
      );
    }
    const several = ranges.length > 1;
    return rewritten(
      text,
      ranges.map(({ from, to }) => {
        let inner = text.slice(from, to);
        if (char === '|') inner = inner.replaceAll('||', '');
        if (endsInEscape(inner)) inner += '\\';
        const wrapped = mark + inner + mark;
        const select = several
          ? { from: 0, to: wrapped.length }
          : { from: mark.length, to: mark.length + inner.length };
        return { from, to, text: wrapped, select };
      }),
    );
  };
}

function sample(text: string, at: number, mark: string): MarkupEdit {
  const before = isWord(text[at - 1]) ? ' ' : '';
  const after = isWord(text[at]) ? ' ' : '';
  const from = before.length + mark.length;
  return rewritten(text, [
    {
      from: at,
      to: at,
      text: before + mark + SAMPLE + mark + after,
      select: { from, to: from + SAMPLE.length },
    },
  ]);
}

/** One backtick more than the longest row of them in the text. */
const ticksFor = (code: string, least: number) => {
  const longest = Math.max(0, ...(code.match(/`+/g) ?? []).map((run) => run.length));
  return '`'.repeat(Math.max(least, longest + 1));
};

const code: MarkupAction = (edit) => {
  const { text } = edit;
  const chosen = selectionOf(edit);
  const range = chosen.from < chosen.to ? chosen : wordAround(text, chosen.from);
  if (range.from === range.to) return sample(text, range.from, '`');
  const around = marksAround(text, range, '`');
  if (around.count > 0) return inline('`'.repeat(around.count))(edit);
  return rewritten(
    text,
    paragraphsIn(text, range).map(({ from, to }) => {
      const inner = text.slice(from, to);
      const ticks = inner.includes('`') ? ticksFor(inner, 2) : '`';
      const pad = inner.startsWith('`') || inner.endsWith('`') ? ' ' : '';
      const edge = ticks + pad;
      return {
        from,
        to,
        text: edge + inner + pad + ticks,
        select: { from: edge.length, to: edge.length + inner.length },
      };
    }),
  );
};

const codeBlock: MarkupAction = ({ text, start, end }) => {
  let [from, to] = [Math.min(start, end), Math.max(start, end)];
  while (from < to && text[from] === '\n') from++;
  while (to > from && text[to - 1] === '\n') to--;

  const opened = /(?:^|\n)((`{3,})[^`\n]*\n)$/.exec(text.slice(0, from));
  const closing = /^\n`{3,}(?=\n|$)/.exec(text.slice(to));
  const inner = text.slice(from, to);
  if (opened?.[1] && closing) {
    return rewritten(text, [
      {
        from: from - opened[1].length,
        to: to + closing[0].length,
        text: inner,
        select: { from: 0, to: inner.length },
      },
    ]);
  }
  const content = inner.trim() === '' ? SAMPLE : inner;
  const fence = ticksFor(content, 3);
  const head = `${from === 0 || text[from - 1] === '\n' ? '' : '\n'}${fence}\n`;
  const tail = `\n${fence}${to === text.length || text[to] === '\n' ? '' : '\n'}`;
  return rewritten(text, [
    {
      from,
      to,
      text: head + content + tail,
      select: { from: head.length, to: head.length + content.length },
    },
  ]);
};

const quote: MarkupAction = ({ text, start, end }) => {
  const first = Math.min(start, end);
  const last = Math.max(first, Math.max(start, end) - (text[Math.max(start, end) - 1] === '\n' ? 1 : 0));
  const from = first === 0 ? 0 : text.lastIndexOf('\n', first - 1) + 1;
  const nextBreak = text.indexOf('\n', last);
  const to = nextBreak < 0 ? text.length : nextBreak;
  const written = text.slice(from, to);
  if (written.trim() === '') {
    return rewritten(text, [{ from, to, text: `> ${SAMPLE}`, select: { from: 2, to: 2 + SAMPLE.length } }]);
  }
  const lines = written.split('\n');
  const quoted = lines.every((line) => line.startsWith('>'))
    ? lines.map((line) => line.replace(/^> ?/, ''))
    : lines.map((line) => `> ${line}`);
  const piece = quoted.join('\n');
  // Without a blank line, the next line would still belong to the quote.
  const runsOn = piece.length > written.length && /^\n[^\n]/.test(text.slice(to, to + 2));
  return rewritten(text, [
    { from, to, text: runsOn ? `${piece}\n` : piece, select: { from: 0, to: piece.length } },
  ]);
};

const link: MarkupAction = (edit) => {
  const { text } = edit;
  const chosen = selectionOf(edit);
  const range = chosen.from < chosen.to ? chosen : wordAround(text, chosen.from);
  const written = text.slice(range.from, range.to);
  const isAddress = /^(?:https?:\/\/|mailto:)[^\s<>]+$/i.test(written) && parseUrl(written) !== null;
  const label =
    written === '' || isAddress ? SAMPLE : written.replace(/\s*\n\s*/g, ' ').replace(/[\\[\]]/g, '\\$&');
  const address = isAddress ? written : SAMPLE_URL;
  // Angle brackets, since an address may hold brackets of its own.
  const target = /[()\\]/.test(address) ? `<${address}>` : address;
  const labelEnd = 1 + label.length;
  const targetStart = labelEnd + 2;
  return rewritten(text, [
    {
      ...range,
      text: `[${label}](${target})`,
      select: isAddress ? { from: 1, to: labelEnd } : { from: targetStart, to: targetStart + target.length },
    },
  ]);
};

export const MARKUP_ACTIONS: Readonly<Record<FormatId, MarkupAction>> = {
  bold: inline('**'),
  italic: inline('*'),
  underline: inline('__'),
  strike: inline('~~'),
  code,
  codeblock: codeBlock,
  quote,
  spoiler: inline('||'),
  link,
};
