// Colours code. Loaded when the first block with a language is drawn: the grammars are heavy.
import type { LanguageFn } from 'highlight.js';
import core from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import css from 'highlight.js/lib/languages/css';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import python from 'highlight.js/lib/languages/python';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import type { CodePalette } from '../../theme';

export type SyntaxToken = keyof CodePalette;

interface RunStyle {
  readonly token?: SyntaxToken;
  readonly italic?: true;
  readonly bold?: true;
}

export interface HighlightRun extends RunStyle {
  readonly text: string;
}

const SCOPES: Readonly<Record<SyntaxToken, readonly string[]>> = {
  comment: ['comment', 'quote'],
  keyword: ['keyword', 'selector-tag', 'built_in', 'name', 'tag'],
  string: ['string', 'attr', 'symbol', 'bullet', 'addition'],
  number: ['number', 'literal', 'meta', 'link'],
  title: ['title', 'section'],
  type: ['type', 'attribute', 'variable', 'template-variable'],
  deletion: ['deletion'],
};

/** Tokens by the part of a scope's name before its first ".". */
const SCOPE_TOKENS: ReadonlyMap<string, SyntaxToken> = new Map(
  (Object.keys(SCOPES) as SyntaxToken[]).flatMap((token) =>
    SCOPES[token].map((scope) => [scope, token] as const),
  ),
);

const styleOf = (token: SyntaxToken | undefined, italic: boolean, bold: boolean): RunStyle => ({
  ...(token && { token }),
  ...(italic && { italic }),
  ...(bold && { bold }),
});

/** Collects the highlighter's output as styled runs, where its own emitter would write HTML. */
export class RunEmitter {
  readonly runs: HighlightRun[] = [];
  private readonly styles: RunStyle[] = [{}];

  private get style(): RunStyle {
    return this.styles.at(-1) ?? {};
  }

  private append(text: string, style: RunStyle): void {
    if (text === '') return;
    const last = this.runs.at(-1);
    if (last && last.token === style.token && last.italic === style.italic && last.bold === style.bold) {
      this.runs[this.runs.length - 1] = { ...last, text: last.text + text };
    } else {
      this.runs.push({ text, ...style });
    }
  }

  addText(text: string): void {
    this.append(text, this.style);
  }

  startScope(scope: string): void {
    const name = scope.split('.', 1)[0] ?? '';
    const token = SCOPE_TOKENS.get(name);
    const { token: outer, italic, bold } = this.style;
    this.styles.push(
      styleOf(
        token ?? outer,
        italic === true || token === 'comment' || name === 'emphasis',
        bold === true || name === 'strong',
      ),
    );
  }

  endScope(): void {
    if (this.styles.length > 1) this.styles.pop();
  }

  // The highlighter calls these names as well as `startScope` and `endScope`.
  openNode(scope: string): void {
    this.startScope(scope);
  }

  closeNode(): void {
    this.endScope();
  }

  __addSublanguage({ runs }: RunEmitter): void {
    const { token, italic, bold } = this.style;
    for (const run of runs) {
      this.append(
        run.text,
        styleOf(run.token ?? token, (run.italic ?? italic) === true, (run.bold ?? bold) === true),
      );
    }
  }

  finalize(): void {}

  toHTML(): string {
    return '';
  }
}

const GRAMMARS: Readonly<Record<string, LanguageFn>> = {
  bash,
  css,
  javascript,
  json,
  python,
  typescript,
  xml,
};

const highlighter = core.newInstance();
for (const [name, grammar] of Object.entries(GRAMMARS)) highlighter.registerLanguage(name, grammar);
highlighter.configure({ __emitter: RunEmitter } as object);

export const canHighlight = (language: string | undefined): language is string =>
  Boolean(language && highlighter.getLanguage(language));

/**
 * The grammars' time grows with the square of the length of a word, and the code may come from anybody. Long messages
 * are drawn in pieces far below this limit.
 */
const MAX_HIGHLIGHTED = 8000;

/** Null leaves the code without colours. */
export function highlightCode(text: string, language: string | undefined): readonly HighlightRun[] | null {
  if (!canHighlight(language) || text === '' || text.length > MAX_HIGHLIGHTED) return null;
  try {
    const result = highlighter.highlight(text, { language, ignoreIllegals: true });
    const { runs } = result._emitter as unknown as RunEmitter;
    return result.errorRaised || runs.length === 0 ? null : runs;
  } catch {
    return null;
  }
}

/** The runs of the first `n` lines. */
export function takeLines(runs: readonly HighlightRun[], n: number): readonly HighlightRun[] {
  let breaksLeft = Math.max(0, n - 1);
  const taken: HighlightRun[] = [];
  for (const run of runs) {
    const lines = run.text.split('\n');
    if (lines.length - 1 > breaksLeft) {
      const text = lines.slice(0, breaksLeft + 1).join('\n');
      if (text !== '') taken.push({ ...run, text });
      break;
    }
    breaksLeft -= lines.length - 1;
    taken.push(run);
  }
  return taken;
}
