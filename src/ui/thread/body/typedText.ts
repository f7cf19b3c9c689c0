// People copy passwords, paths and code out of messages. So a text to be copied keeps characters that Markdown removes:
// backslashes, stars and underscores within a word, and the blanks at the beginning of a line.

import type { Nodes } from 'mdast';
import type { CompileContext, Extension, Options, Token } from 'mdast-util-from-markdown';

export type Syntax = NonNullable<Options['extensions']>[number];
export type TextConstruct = Extract<NonNullable<Syntax['text']>[number], { tokenize: unknown }>;

const BACKSLASH = 92;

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
