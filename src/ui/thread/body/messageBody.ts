// Turns the text of a message into the few kinds of blocks and runs that the screens draw and copy.
import type { Nodes } from 'mdast';
import type { Mention } from '../../../vocabulary/chat/messages';
import { stripNameInvisible } from '../../../vocabulary/invisible';
import {
  classesOf,
  MENTION_CLASS,
  markOf,
  parseMarkdown,
  type Reading,
  remarkChatFlavour,
  SPOILER_CLASS,
} from './chatMarkup';
import { deceptiveLinkHost, urlTransform } from './linkSafety';
import { isEmptyCodeFence, isPlainText, tooDeeplyNested, tooManyDelimiters } from './markupGuards';
import { findMentionSpans, remarkMention } from './mentionSpans';

export type BodyInline =
  | { readonly k: 'text' | 'code'; readonly text: string }
  | { readonly k: 'br' }
  | { readonly k: 'strong' | 'u' | 'em' | 'strike' | 'spoiler'; readonly kids: readonly BodyInline[] }
  | {
      readonly k: 'link';
      readonly href: string;
      readonly kids: readonly BodyInline[];
      /** Where the link leads, when its text names another host. */
      readonly warnHost?: string;
    }
  | {
      readonly k: 'mention';
      readonly userId?: string;
      readonly name: string;
      readonly me: boolean;
      readonly bot: boolean;
    };

export type BodyBlock = {
  /** The blanks before the block; only set in a text to be copied. */
  readonly indent?: string;
  /** There is no blank line between the block and the quote or list above it. */
  readonly close?: true;
} & (
  | { readonly k: 'p'; readonly kids: readonly BodyInline[] }
  | { readonly k: 'h'; readonly level: 1 | 2 | 3; readonly kids: readonly BodyInline[] }
  | { readonly k: 'pre'; readonly text: string; readonly lang?: string }
  | { readonly k: 'quote'; readonly kids: readonly BodyBlock[] }
  | {
      readonly k: 'list';
      readonly items: readonly (readonly BodyBlock[])[];
      /** The number of each item, in an ordered list. */
      readonly numbers?: readonly number[];
      readonly plus?: boolean;
    }
  | { readonly k: 'hr' }
);

export type ParsedMessageBody =
  /** It has blocks if it was read, and nothing in it is marked up. */
  | { readonly kind: 'plain'; readonly text: string; readonly blocks?: readonly BodyBlock[] }
  | { readonly kind: 'md'; readonly blocks: readonly BodyBlock[] };

interface BodyOptions extends Reading {
  readonly mentions?: readonly Mention[] | undefined;
  readonly selfId?: string | undefined;
}

/** The visible text of the runs, as far as it can look like an address. */
const inlineText = (inlines: readonly BodyInline[]): string =>
  inlines
    .map((inline) => {
      if ('text' in inline) return inline.text;
      if (inline.k === 'br') return '\n';
      if (inline.k === 'mention') return `@${inline.name}`;
      return 'kids' in inline && inline.k !== 'spoiler' ? inlineText(inline.kids) : '';
    })
    .join('');

/** Removes invisible characters that reverse the text, which could make an address read as another one. */
function withoutSigns(inline: BodyInline): BodyInline {
  if ('text' in inline) return { ...inline, text: inline.text.replace(/\S+/g, stripNameInvisible) };
  return 'kids' in inline ? { ...inline, kids: inline.kids.map(withoutSigns) } : inline;
}

/** Merges neighbouring texts. */
function joined(inlines: readonly BodyInline[]): BodyInline[] {
  const out: BodyInline[] = [];
  for (const inline of inlines) {
    const last = out.at(-1);
    if (inline.k === 'text' && last?.k === 'text') {
      out[out.length - 1] = { k: 'text', text: last.text + inline.text };
    } else {
      out.push(inline);
    }
  }
  return out;
}

const inlinesOf = (children: readonly Nodes[]): BodyInline[] => joined(children.flatMap(normalizeInline));

function normalizeInline(element: Nodes): BodyInline[] {
  const classes = classesOf(element);
  if (classes.includes(MENTION_CLASS)) {
    const { userId, name = '' } = markOf(element) ?? {};
    const bot = classes.includes('bot');
    return [
      { k: 'mention', ...(userId === undefined ? {} : { userId }), name, me: classes.includes('me'), bot },
    ];
  }
  const kids = 'children' in element ? inlinesOf(element.children) : [];
  const sign = markOf(element)?.typed;
  if (sign) return [{ k: 'text', text: sign }, ...kids, { k: 'text', text: sign }];
  if (classes.includes(SPOILER_CLASS)) return [{ k: 'spoiler', kids }];
  switch (element.type) {
    case 'text':
      return [{ k: 'text', text: element.value }];
    case 'inlineCode':
      return [{ k: 'code', text: element.value }];
    case 'break':
      return [{ k: 'br' }];
    case 'strong':
      return [{ k: markOf(element)?.underline ? 'u' : 'strong', kids }];
    case 'emphasis':
      return [{ k: 'em', kids }];
    case 'delete':
      return [{ k: 'strike', kids }];
    case 'link':
      return [{ k: 'link', href: urlTransform(element.url), kids: kids.map(withoutSigns) }];
    default:
      if ('children' in element) return kids;
      return 'value' in element ? [{ k: 'text', text: element.value }] : [];
  }
}

/** How many characters of the text are checked on each side of a link. */
const BESIDE = 250;

/** Sets `warnHost` of the links in a line. */
function withWarnings(inlines: readonly BodyInline[]): BodyInline[] {
  const line = inlineText(inlines);
  let at = 0;
  const judged = (inline: BodyInline): BodyInline => {
    if (inline.k === 'spoiler') return { ...inline, kids: withWarnings(inline.kids) };
    const start = at;
    if (inline.k !== 'link' && 'kids' in inline) return { ...inline, kids: inline.kids.map(judged) };
    const text = inlineText([inline]);
    at += text.length;
    if (inline.k !== 'link') return inline;
    const beside = {
      before: line.slice(Math.max(0, start - BESIDE), start),
      after: line.slice(at, at + BESIDE),
    };
    const warnHost = deceptiveLinkHost(text, inline.href, beside);
    return warnHost === undefined ? inline : { ...inline, warnHost };
  };
  return inlines.map(judged);
}

const lineOf = (children: readonly Nodes[]): BodyInline[] => withWarnings(inlinesOf(children));

const typed = (text: string): BodyBlock => ({ k: 'p', kids: [{ k: 'text', text }] });

const isCloseTo = (above: Nodes | undefined, { position }: Nodes): boolean =>
  (above?.type === 'blockquote' || above?.type === 'list') &&
  above.position?.end.line === (position?.start.line ?? 0) - 1;

const blocksOf = (children: readonly Nodes[]): BodyBlock[] =>
  children.flatMap((child, at) => {
    const [first, ...more] = normalizeBlock(child);
    if (!first) return [];
    const indent = markOf(child)?.indent;
    const close = isCloseTo(children[at - 1], child);
    // Only a table results in several blocks, and it has no indent.
    return [{ ...first, ...(indent !== undefined && { indent }), ...(close && { close }) }, ...more];
  });

function normalizeBlock(element: Nodes): BodyBlock[] {
  switch (element.type) {
    case 'paragraph':
      return [{ k: 'p', kids: lineOf(element.children) }];
    case 'heading': {
      const kids = lineOf(element.children);
      const { depth } = element;
      if (kids.length === 0) return [typed('#'.repeat(depth))];
      return [depth <= 3 ? { k: 'h', level: depth as 1 | 2 | 3, kids } : { k: 'p', kids }];
    }
    case 'code': {
      const { value, lang, meta } = element;
      // Several words after the fence are no language, but the first line of the code.
      if (meta) return [{ k: 'pre', text: `${lang} ${meta}\n${value}` }];
      return [{ k: 'pre', text: value, ...(lang ? { lang } : {}) }];
    }
    case 'blockquote': {
      const kids = blocksOf(element.children);
      return [kids.length > 0 ? { k: 'quote', kids } : typed('>')];
    }
    case 'list': {
      const items = element.children.map((item) => blocksOf(item.children));
      // As written, even if they don't count up: "31. Januar" and "2. Februar" are dates.
      const numbers = element.ordered ? element.children.map((item) => markOf(item)?.number ?? 1) : undefined;
      return [{ k: 'list', items, numbers, plus: markOf(element)?.plus }];
    }
    case 'thematicBreak':
      return [{ k: 'hr' }];
    case 'table':
      return element.children.flatMap((row) => {
        const kids: BodyInline[] = [];
        for (const cell of row.children) {
          const inlines = lineOf(cell.children);
          if (kids.length > 0 && inlines.length > 0) kids.push({ k: 'text', text: ' ' });
          kids.push(...inlines);
        }
        return kids.length > 0 ? [{ k: 'p' as const, kids: joined(kids) }] : [];
      });
    default:
      return 'children' in element ? blocksOf(element.children) : [];
  }
}

/** Bullets and rules are no text. */
function hasText(block: BodyBlock): boolean {
  switch (block.k) {
    case 'hr':
      return false;
    case 'list':
      return block.items.some((item) => item.some(hasText));
    case 'quote':
      return block.kids.some(hasText);
    default:
      return true;
  }
}

const withoutBlanks = (text: string) => text.replace(/\s+/g, '');
/** Below a line that isn't indented, there is one that is. Whoever sets off a block of code leaves a blank line there. */
const OUTLINE = /^\S.*\n[ \t]+\S/m;

/**
 * Whether the blocks show only what was typed, except for blanks. Then the text stays as it is, and pasted code keeps its
 * indentation.
 */
function isUnmarked(blocks: readonly BodyBlock[], text: string): boolean {
  let shown = '';
  for (const block of blocks) {
    if (block.k === 'pre' && OUTLINE.test(text)) shown += block.text;
    else if (block.k === 'p' && block.kids.every(({ k }) => k === 'text' || k === 'br')) {
      shown += inlineText(block.kids);
    } else return false;
  }
  return withoutBlanks(shown) === withoutBlanks(text);
}

/** Never throws: what can't be read as markup is drawn as typed. */
export function parseMessageBody(
  text: string,
  { mentions = [], selfId, toCopy }: BodyOptions = {},
): ParsedMessageBody {
  const plain: ParsedMessageBody = { kind: 'plain', text };
  if (
    isPlainText(text, mentions.length > 0) ||
    tooDeeplyNested(text) ||
    isEmptyCodeFence(text) ||
    tooManyDelimiters(text)
  ) {
    return plain;
  }
  try {
    const tree = parseMarkdown(text, findMentionSpans(text, mentions), { toCopy });
    remarkChatFlavour({ toCopy })(tree, text);
    remarkMention({ mentions, selfId })(tree);
    const blocks = blocksOf(tree.children);
    if (!blocks.some(hasText)) return plain;
    return isUnmarked(blocks, text) ? { ...plain, blocks } : { kind: 'md', blocks };
  } catch {
    return plain;
  }
}

interface Held {
  readonly mentions: readonly Mention[];
  readonly selfId: string | undefined;
  readonly parsed: ParsedMessageBody;
}

const MAX_HELD = 400;
const held = new Map<string, Held>();

const sameMentions = (a: readonly Mention[], b: readonly Mention[]) =>
  a === b ||
  (a.length === b.length &&
    a.every(({ userId, name, kind }, i) => {
      const other = b[i];
      return userId === other?.userId && name === other.name && kind === other.kind;
    }));

/**
 * `parseMessageBody` for views, with a cache: a body is parsed once, not each time its row is drawn or scrolled back
 * into view. An unchanged message gets the same object.
 */
export function heldMessageBody(
  text: string,
  { mentions = [], selfId }: BodyOptions = {},
): ParsedMessageBody {
  if (isPlainText(text, mentions.length > 0)) return { kind: 'plain', text };
  const known = held.get(text);
  if (known && known.selfId === selfId && sameMentions(known.mentions, mentions)) return known.parsed;
  const parsed = parseMessageBody(text, { mentions, selfId });
  held.delete(text);
  held.set(text, { mentions, selfId, parsed });
  if (held.size > MAX_HELD) held.delete(held.keys().next().value ?? '');
  return parsed;
}
