// People write paths and code in messages, whose stars and backslashes mark nothing up: they stay as typed. And people copy
// passwords, paths and code. So a text to be copied keeps all characters that Markdown removes: backslashes, stars and
// underscores within a word, and the blanks at the beginning of a line.

import type { Nodes } from 'mdast';
import type { CompileContext, Extension, Options, Token } from 'mdast-util-from-markdown';

export type Syntax = NonNullable<Options['extensions']>[number];
export type TextConstruct = Extract<NonNullable<Syntax['text']>[number], { tokenize: unknown }>;

const BACKSLASH = 92;

// Stars that mark nothing up, with what stands beside them: "4*5", "Kolleg*innen", "src/**/*.ts".
export const PLAIN_STARS = /^(?:[\p{Lu}\p{Ll}\p{N}]\*[\p{Lu}\p{Ll}\p{N}]|[\\/]\*\.|\.\*[\\/]|\/\*\*?\/)$/u;

/**
 * A backslash before a letter escapes nothing: the word is a path or a regular expression, and its other backslashes
 * escape nothing, either. The same goes for "..\..", "C:\_a", "a\*.b", "¯\_(ツ)_/¯" and the end of a shell's line.
 */
const PATH = /\\(?:\.?\p{L}|\p{N})|(?:^|["'(*~|])(?:\.\.?\\|[a-z]:\\|¯\\{1,2})[^\s\\]|\w\\\*\.\w|^\\$/iu;
const BACKSLASHES = /(?<!\\)\\(?:\\?_\(.\)_|_+|[^\w\\]|$)/g;

export interface Place {
  readonly start: number;
  readonly end: number;
}

/** Where backslashes stay as typed, each together with the sign after it. */
export const plainBackslashes = (text: string): Place[] =>
  Array.from(text.matchAll(/\S+/g))
    .filter(([word]) => PATH.test(word))
    .flatMap(({ 0: word, index }) =>
      Array.from(word.matchAll(BACKSLASHES), ({ 0: signs, index: at }) => ({
        start: index + at,
        end: index + at + signs.length,
      })),
    );

/** Works like the parser's own escape or line break, but keeps the backslash in the text. */
const typedEscape: TextConstruct = {
  name: 'characterEscape',
  tokenize: (effects, ok, nok) => (backslash) => {
    effects.enter('characterEscape');
    effects.enter('characterEscapeValue');
    effects.consume(backslash);
    const end = (next: number | null) => {
      effects.exit('characterEscapeValue');
      effects.exit('characterEscape');
      return ok(next);
    };
    return (next) => {
      // The parser has codes below -2 for the ends of lines.
      if (next !== null && next < -2) return end(next);
      if (next === null || !/[!-/:-@[-`{-~]/.test(String.fromCharCode(next))) return nok(next);
      effects.consume(next);
      return end;
    };
  },
};

export const typedSyntax: Syntax = { text: { [BACKSLASH]: typedEscape } };

function keepBlanks(this: CompileContext, token: Token): void {
  const around = this.stack.at(-1)?.type ?? '';
  // Fenced code has kept its blanks already.
  if (this.data.flowCodeInside || !this.config.canContainEols.includes(around)) return;
  this.config.enter.data?.call(this, token);
  this.config.exit.data?.call(this, token);
}

export const typedTree: Extension = { exit: { linePrefix: keepBlanks, listItemIndent: keepBlanks } };

/** The blanks before a block that begins on a line of its own. */
export function indentBefore(source: string, { position }: Nodes): string | undefined {
  const start = position?.start.offset ?? 0;
  const line = source.slice(source.lastIndexOf('\n', start - 1) + 1, start);
  return /^(?:[ \t]*> ?)*([ \t]*)$/.exec(line)?.[1];
}

// Only letters with upper and lower case: other scripts often have no blanks between words.
const WORD_BEFORE = /[\p{Lu}\p{Ll}\p{N}][!-~]*$/u;
const WORD_AFTER = /^[!-~]*[\p{Lu}\p{Ll}\p{N}]/u;
const MAX_WORD = 100;

/** Whether the signs of an emphasis touch a word on either side: "ab*cd*" may be a password. */
export function isInWord(source: string, position: Nodes['position']): boolean {
  const [start = 0, end = 0] = [position?.start.offset, position?.end.offset];
  return (
    WORD_BEFORE.test(source.slice(Math.max(0, start - MAX_WORD), start)) ||
    WORD_AFTER.test(source.slice(end, end + MAX_WORD))
  );
}
