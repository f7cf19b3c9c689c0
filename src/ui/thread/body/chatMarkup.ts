// The chat's own flavour of Markdown: spoilers between "||", underline between "__", and what protects the screens from
// the markup and the links of strangers.
import type { Data, Link, Nodes, Parent, PhrasingContent, Root } from 'mdast';
import { type Extension, fromMarkdown } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';
import { UNSPACED_LETTERS } from '../../../vocabulary/text';
import { urlTransform } from './linkSafety';
import {
  indentBefore,
  isInWord,
  PLAIN_STARS,
  type Place,
  plainBackslashes,
  type Syntax,
  type TextConstruct,
  typedSyntax,
  typedTree,
} from './typedText';

export { type FormatId, MARKUP_ACTIONS, type MarkupEdit } from './markupActions';

export const MENTION_CLASS = 'mention';
export const SPOILER_CLASS = 'spoiler';

/** Properties of an element for which Markdown has no field. */
interface ChatMark {
  readonly classes?: readonly string[];
  readonly underline?: boolean;
  readonly userId?: string;
  readonly name?: string;
  /** The number as it was written before an item of an ordered list. */
  readonly number?: number;
  /** The items of a list begin with "+", as gains do beside losses. */
  readonly plus?: boolean;
  /** Characters that stay visible on both sides of the element. */
  readonly typed?: string;
  /** The blanks before a block. */
  readonly indent?: string;
}

type MarkedData = Data & { chat?: ChatMark };

export const markOf = (element: Nodes): ChatMark | undefined =>
  (element.data as MarkedData | undefined)?.chat;

const mark = (element: Nodes, chat: ChatMark): void => {
  (element as { data?: MarkedData }).data = { chat: { ...markOf(element), ...chat } };
};

export const classesOf = (element: Nodes): readonly string[] => markOf(element)?.classes ?? [];

export const markedSpan = (chat: ChatMark, children: PhrasingContent[]): PhrasingContent => ({
  type: 'emphasis',
  children,
  data: { chat } as MarkedData,
});

type Visitor = (element: Nodes, parent: Parent | undefined) => void;

function walkChildren(parent: Parent, visitor: Visitor): void {
  let at = 0;
  for (const child of [...parent.children]) {
    at = parent.children.indexOf(child, at);
    visitor(child, parent);
    if (parent.children[at] === child && 'children' in child) walkChildren(child, visitor);
  }
}

/** The visitor may replace the element; the elements that it puts there are not visited. */
export function walk(tree: Nodes, visitor: Visitor): void {
  visitor(tree, undefined);
  if ('children' in tree) walkChildren(tree, visitor);
}

const [PIPE, AT] = [124, 64];
const SPOILER_EDGE = 'spoilerEdge';

const charOf = (code: number | null) => String.fromCharCode(Math.max(32, code ?? 32));

/** Reads `count` equal signs as one token where they match, together with the characters before and after them. */
const signs = (token: string, count: number, match: RegExp): TextConstruct => ({
  name: token,
  tokenize(effects, ok, nok) {
    const before = charOf(this.previous);
    return (sign) => {
      let left = count;
      const goOn = (code: number | null) => {
        if (left > 0) {
          if (code !== sign) return nok(code);
          effects.consume(code);
          left--;
          return goOn;
        }
        effects.exit(token as 'data');
        return match.test(before + charOf(sign).repeat(count) + charOf(code)) ? ok(code) : nok(code);
      };
      effects.enter(token as 'data');
      return goOn(sign);
    };
  },
});

/**
 * A line below a quote or a list belongs to it only if it has the same sign. People write their answers there without
 * one.
 */
const ownLine: TextConstruct = {
  name: 'ownLine',
  tokenize(_effects, ok, nok) {
    const { interrupt, parser } = this;
    const isBare = Boolean(interrupt && parser.lazy[this.now().line]);
    return (first) => (isBare ? ok(first) : nok(first));
  },
};

/** Keeps what begins with the sign at these places as plain text, though it may contain characters of markup. */
function plainAt(sign: number, places: readonly Place[]): Syntax {
  if (places.length === 0) return {};
  const ends = new Map(places.map(({ start, end }) => [start, end]));
  const plainPlace: TextConstruct = {
    name: 'plainPlace',
    // Stops the parser only at these places: a text may contain thousands of "@", and each stop takes time.
    previous() {
      return ends.has(this.now().offset);
    },
    tokenize(effects, ok, nok) {
      const end = ends.get(this.now().offset);
      if (end === undefined) return nok;
      const goOn = (code: number | null) => {
        if (code !== null && this.now().offset < end) {
          effects.consume(code);
          return goOn;
        }
        effects.exit('data');
        return ok(code);
      };
      return (at) => {
        effects.enter('data');
        return goOn(at);
      };
    },
  };
  return { text: { [sign]: plainPlace } };
}

/** Markup that the screens can't draw. It stays as typed; otherwise its words would vanish. */
const NO_MARKUP = [
  'htmlFlow',
  'htmlText',
  'definition',
  'labelStartImage',
  'gfmFootnoteDefinition',
  'gfmFootnoteCall',
  'gfmPotentialFootnoteCall',
  'tasklistCheck',
  // People draw a line of dashes below ordinary text.
  'setextUnderline',
];

const WITH_ADDRESSES = gfm();
const [STAR, BRACKET, BACKSLASH, TILDE] = [42, 91, 92, 126];
/**
 * For texts without addresses. The search for them at the beginning of every word is most of what parsing a long text
 * costs.
 */
const WITHOUT_ADDRESSES: Syntax = {
  ...WITH_ADDRESSES,
  text: { [BRACKET]: WITH_ADDRESSES.text?.[BRACKET], [TILDE]: WITH_ADDRESSES.text?.[TILDE] },
};
const ADDRESS = /@|https?:|www\./i;

const LETTER = 65;
/**
 * The parser's construct for mail addresses, which it tries at every word. Those for other addresses apply only to a
 * few letters.
 */
const MAIL = [WITH_ADDRESSES.text?.[LETTER] ?? []].flat()[0];
const MAIL_START = /(?<![\w.+-])[\w.+-]+@/g;

/** Makes the parser look for mail addresses only at words that can begin one. */
function withAddressesOf(text: string): Syntax {
  // The parser's offsets don't count a byte order mark.
  const source = text.replace(/^\uFEFF/, '');
  const starts = new Set(Array.from(source.matchAll(MAIL_START), ({ index }) => index));
  const mail = MAIL && {
    ...MAIL,
    previous(this: ThisParameterType<TextConstruct['tokenize']>, code: number | null) {
      return starts.size > 0 && starts.has(this.now().offset) && MAIL.previous?.call(this, code) !== false;
    },
  };
  const constructs = Object.entries(WITH_ADDRESSES.text ?? {}).map(([code, found]) => [
    code,
    [found ?? []].flat().map((construct) => (construct === MAIL ? mail : construct)),
  ]);
  return { ...WITH_ADDRESSES, text: Object.fromEntries(constructs) };
}

const CHAT_SYNTAX: Syntax = {
  disable: { null: NO_MARKUP },
  flow: { null: ownLine },
  text: {
    // A token of its own, so that an escaped "\||" or a "||" in code is never taken for the edge of a spoiler.
    [PIPE]: signs(SPOILER_EDGE, 2, /^/),
    // These stay as typed: the beginning of "\\server\files", the stars in "4*5" and "src/**/*.ts", and the tilde in "9~12" or
    // "bye~👋".
    [BACKSLASH]: signs('data', 2, /^[\s"'(*~|]\\\\\w$/),
    [STAR]: [signs('data', 1, PLAIN_STARS), signs('data', 2, PLAIN_STARS)],
    [TILDE]: signs('data', 1, /^[^\s\p{P}\p{S}]~[^\s\p{P}\p{S}]$/u),
  },
};
const CHAT_TREE: Extension = {
  enter: {
    [SPOILER_EDGE](token) {
      this.enter({ type: SPOILER_EDGE, value: '||' } as never, token);
    },
  },
  exit: {
    [SPOILER_EDGE](token) {
      this.exit(token);
    },
    listItemMarker(token) {
      if (this.sliceSerialize(token) === '+') mark(this.stack.at(-2) as Nodes, { plus: true });
    },
    listItemValue(token) {
      mark(this.stack.at(-1) as Nodes, { number: Number(this.sliceSerialize(token)) });
    },
  },
};
const TREE = [...gfmFromMarkdown(), CHAT_TREE];

/** Nothing is quoted if numbers or faces follow the sign at once: ">5 people", ">:(". Spoilers are read as ever. */
const QUOTE = /^(?:(?!\p{L}).)*>(?![\p{N}\p{Sc}:;=._<^])|\|\|/mu;
const WITHOUT_QUOTES: Syntax = { disable: { null: ['blockQuote'] } };

export interface Reading {
  /** Keeps characters of the text that aren't shown, but belong into a copy. */
  readonly toCopy?: boolean | undefined;
}

/** The tree still has the edges of spoilers as elements, until `remarkChatFlavour` has gone over it. */
export function parseMarkdown(text: string, mentions: readonly Place[], { toCopy }: Reading = {}): Root {
  const syntax = [
    ADDRESS.test(text) ? withAddressesOf(text) : WITHOUT_ADDRESSES,
    CHAT_SYNTAX,
    plainAt(AT, mentions),
    plainAt(BACKSLASH, plainBackslashes(text)),
    QUOTE.test(text) ? {} : WITHOUT_QUOTES,
  ];
  return fromMarkdown(text, {
    extensions: toCopy ? [typedSyntax, ...syntax] : syntax,
    mdastExtensions: toCopy ? [...TREE, typedTree] : TREE,
  });
}

const isEdge = (element: Nodes): boolean => (element.type as string) === SPOILER_EDGE;
const textOf = (value: string): PhrasingContent => ({ type: 'text', value });

/** Splits a text into texts and edges of spoilers, as the parser would have done. */
const piecesOf = (text: string): PhrasingContent[] =>
  text
    .split(/(\|\|)/)
    .filter((piece) => piece !== '')
    .map((piece) => (piece === '||' ? ({ type: SPOILER_EDGE } as never) : textOf(piece)));

/** Whether the address stands there as it is, and not in "[…](…)" or "<…>". */
const isBare = (link: Link, source: string): boolean =>
  !['[', '<'].includes(source[link.position?.start.offset ?? -1] ?? '');

/**
 * What ends an address for people: the edge of a spoiler, wide punctuation, any other than ASCII's or emoji at the very
 * end, and words of a script that has no blanks. A page may be named in such a script, too, even after a few letters:
 * "/東京", "/C言語", "/2024年".
 */
const ADDRESS_END = new RegExp(
  [
    '\\|\\|',
    '[、。，！？；：（）「」『』【】《》〈〉]',
    '[^\\P{P}\\0-\\x7f]{1,4}$',
    '(?<=[^\\W_])(?:\\p{Emoji_Presentation}|\\p{Emoji}\\ufe0f)(?=[^\\p{L}\\p{N}]*$)',
    '(?<=[A-Za-z\\d]|\\*\\*|~~)\\p{sc=Hira}',
    `(?<=[A-Za-z\\d]|\\*\\*|~~)(?<!/[A-Z\\d]{1,4})[${UNSPACED_LETTERS}]`,
  ].join('|'),
  'u',
);

/** The parser lets an address run on to the next blank. This cuts it where it ends for people. */
function cutAtEnd(link: Link, source: string): PhrasingContent[] {
  const label = link.children[0];
  if (!isBare(link, source) || label?.type !== 'text') return [link];
  const end = label.value.search(ADDRESS_END);
  if (end < 0) return [link];
  const shown = label.value.slice(0, end).replace(/[?!.,:*_~]+$/, '');
  const rest = label.value.slice(shown.length);
  const url = link.url.slice(0, link.url.length - rest.length);
  const first: Link = { ...link, url, children: [{ type: 'text', value: shown }] };
  const next = rest.search(/https?:\/\//i);
  if (next < 0) return [first, ...piecesOf(rest)];
  const other = rest.slice(next);
  const second: Link = { ...link, url: other, children: [{ type: 'text', value: other }] };
  return [first, ...piecesOf(rest.slice(0, next)), ...cutAtEnd(second, source)];
}

/** Turns a link that can't be followed, or has nothing to press, back into what was typed. */
function asTyped(link: Link, source: string): PhrasingContent[] {
  const { children, position } = link;
  if (children.length > 0 && urlTransform(link.url) !== '') return [link];
  if (!position || isBare(link, source)) return children;
  const [start = 0, end = 0] = [position.start.offset, position.end.offset];
  const from = children[0]?.position?.start.offset ?? end;
  const to = children.at(-1)?.position?.end.offset ?? end;
  return [...piecesOf(source.slice(start, from)), ...children, ...piecesOf(source.slice(to, end))];
}

function foldSpoilers(children: readonly PhrasingContent[], source: string): PhrasingContent[] {
  const out: PhrasingContent[] = [];
  let opener = -1;
  const ofLink = (link: Link) =>
    cutAtEnd(link, source).flatMap((piece) => (piece.type === 'link' ? asTyped(piece, source) : [piece]));
  for (const child of children.flatMap((c) => (c.type === 'link' ? ofLink(c) : [c]))) {
    if (!isEdge(child)) {
      out.push(child);
    } else if (opener >= 0 && out.length > opener + 1) {
      out.push(markedSpan({ classes: [SPOILER_CLASS] }, out.splice(opener).slice(1)));
      opener = -1;
    } else {
      // Of two edges with nothing between them, the second may still open a spoiler.
      opener = out.length;
      out.push(textOf('||'));
    }
  }
  return out;
}

function markTyped(element: Nodes, source: string): void {
  const { type, position } = element;
  if (type === 'strong' || type === 'emphasis') {
    const sign = source.charAt(position?.start.offset ?? -1);
    if (isInWord(source, position)) mark(element, { typed: type === 'strong' ? sign + sign : sign });
  } else if (type === 'paragraph' || type === 'list' || type === 'code') {
    const indent = indentBefore(source, element);
    if (indent) mark(element, { indent });
  }
}

/** Makes spoilers, underlines and safe links of a tree that comes from `parseMarkdown`. */
export const remarkChatFlavour =
  ({ toCopy }: Reading = {}) =>
  (tree: Root, source: string): void =>
    walk(tree, (element) => {
      const { position } = element;
      const written = position ? source.slice(position.start.offset, position.end.offset) : '';
      if (element.type === 'strong' && written.startsWith('_')) mark(element, { underline: true });
      // "*.*", "(*_*)", "*/dist/*" and what stands between two comments in code stay as typed.
      if (element.type === 'emphasis' && /^.[^\p{L}\p{N}\p{Emoji}]+.$|^\*\/.*\/\*$/su.test(written)) {
        mark(element, { typed: written.charAt(0) });
      }
      if (toCopy) markTyped(element, source);
      if (!('children' in element)) return;
      const parent: Parent = element;
      if (parent.children.some((child) => isEdge(child) || child.type === 'link')) {
        parent.children = foldSpoilers(parent.children as PhrasingContent[], source);
      }
    });
