import { expect, test } from 'vitest';
import { type FormatId, MARKUP_ACTIONS, type MarkupEdit } from './markupActions';
import { type BodyBlock, type BodyInline, parseMessageBody } from './messageBody';

/** Reads a text in which brackets mark the selection. */
function edit(marked: string): MarkupEdit {
  const start = marked.indexOf('⟦');
  return { text: marked.replace(/[⟦⟧]/g, ''), start, end: marked.indexOf('⟧') - 1 };
}
const shown = ({ text, start, end }: MarkupEdit) =>
  `${text.slice(0, start)}⟦${text.slice(start, end)}⟧${text.slice(end)}`;

const KINDS: Readonly<Record<FormatId, string>> = {
  bold: 'strong',
  italic: 'em',
  underline: 'u',
  strike: 'strike',
  code: 'code',
  codeblock: 'pre',
  quote: 'quote',
  spoiler: 'spoiler',
  link: 'link',
};

const textOf = (item: BodyBlock | BodyInline): string => {
  if ('text' in item) return item.text;
  if (item.k === 'list') return item.items.flat().map(textOf).join('');
  return 'kids' in item ? item.kids.map(textOf).join('') : '';
};

/** The texts of all elements of this kind, at any depth. */
function textsIn(items: readonly (BodyBlock | BodyInline)[], kind: string): string[] {
  return items.flatMap((item) => {
    if (item.k === kind) return [textOf(item)];
    if (item.k === 'list') return textsIn(item.items.flat(), kind);
    return 'kids' in item ? textsIn(item.kids, kind) : [];
  });
}

const SELECTIONS = [
  'say ⟦hello⟧ there',
  'say⟦ hello ⟧there',
  'h⟦ell⟧o',
  'a⟦"hello"⟧b, c',
  '⟦one\ntwo⟧',
  '⟦one\n\ntwo⟧ x',
  '- ⟦one\n- two⟧\n',
  '⟦# one\n1. two\n> three⟧',
  'in ⟦C:\\dir\\⟧ now',
  '⟦a [b] c⟧',
  'x ⟦⟧',
  'word⟦⟧',
  '⟦⟧word',
  'wo⟦⟧rd',
  'hi ⟦👋⟧ x',
  'a\n⟦b⟧\nc',
];

test.each(Object.keys(KINDS) as FormatId[])(
  'the markup that "%s" writes is parsed as such, for all of the selection',
  (id) => {
    for (const marked of SELECTIONS) {
      const before = edit(marked);
      const after = MARKUP_ACTIONS[id](before);
      const parsed = parseMessageBody(after.text);
      const found = parsed.kind === 'md' ? textsIn(parsed.blocks, KINDS[id]).join(' ') : '';
      const wanted = before.text.slice(before.start, before.end).match(/[\p{L}👋]+/gu) ?? [];
      expect(found, `${marked} became ${shown(after)}`).not.toBe('');
      for (const word of wanted) expect(found, `${marked} became ${shown(after)}`).toContain(word);
    }
  },
);

test.each<[FormatId, string, string]>([
  ['bold', 'a ⟦b⟧', 'a **⟦b⟧**'],
  ['italic', 'a **⟦b⟧**', 'a ***⟦b⟧***'],
  ['underline', 'h⟦ell⟧o', '__⟦hello⟧__'],
  ['italic', '4⟦5⟧6', '*⟦456⟧*'],
  ['italic', 'c:\\d⟦ef⟧*g', 'c:*⟦\\def*g⟧*'],
  ['italic', 'a*⟦b⟧*c', '*⟦a*b*c⟧*'],
  ['italic', '*a⟦b⟧c*', '⟦abc⟧'],
  ['bold', 'a⟦**b**\n\n**c**⟧d', 'a⟦b\n\nc⟧d'],
  ['bold', '⟦a!⟧🤷🏽‍♂️👍 b', '**⟦a!🤷🏽‍♂️⟧**👍 b'],
  ['bold', 'x ⟦⟧', 'x **⟦text⟧**'],
  ['spoiler', '⟦a ||b|| c⟧', '||⟦a b c⟧||'],
  ['code', '⟦a`b⟧', '``⟦a`b⟧``'],
  ['codeblock', 'a ⟦b⟧ c', 'a \n```\n⟦b⟧\n```\n c'],
  ['quote', 'a⟦⟧b\nc', '⟦> ab⟧\n\nc'],
  ['link', '⟦site⟧', '[site](⟦https://example.com⟧)'],
  ['link', '⟦https://a.bc/d_(e⟧', '[⟦text⟧](<https://a.bc/d_(e>)'],
])('"%s" turns %s into %s', (id, before, after) =>
  expect(shown(MARKUP_ACTIONS[id](edit(before)))).toBe(after),
);

test.each<FormatId>(['bold', 'italic', 'underline', 'strike', 'code', 'codeblock', 'spoiler', 'quote'])(
  '"%s" twice gives the text back',
  (id) => {
    for (const text of ['⟦hello⟧', 'a\n⟦b c⟧\n\nd']) {
      const once = MARKUP_ACTIONS[id](edit(text));
      expect(MARKUP_ACTIONS[id](once).text).toBe(edit(text).text);
    }
  },
);
