// The chat's own flavour of Markdown: spoilers between "||", underline between "__", and what guards the
// screens against the markup and the links of strangers.
import type { Data, Link, Nodes, Parent, PhrasingContent, Root } from 'mdast';
import { fromMarkdown, type Options } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';

export { type FormatId, MARKUP_ACTIONS, type MarkupEdit } from './markupActions';

export const MENTION_CLASS = 'mention';
export const SPOILER_CLASS = 'spoiler';

/** What a pass makes of an emphasis that Markdown itself has no element for. */
interface ChatMark {
  readonly classes?: readonly string[];
  readonly underline?: boolean;
  readonly userId?: string;
  readonly name?: string;
}

type MarkedData = Data & { chat?: ChatMark };

export const markOf = (element: Nodes): ChatMark | undefined =>
  (element.data as MarkedData | undefined)?.chat;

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

/** Elements that the visitor puts in the place of the visited one are not visited themselves. */
export function walk(tree: Nodes, _parent: null, visitor: Visitor): void {
  visitor(tree, undefined);
  if ('children' in tree) walkChildren(tree, visitor);
}

// Parsing

const PIPE = 124;
const SPOILER_EDGE = 'spoilerEdge';

type Syntax = NonNullable<Options['extensions']>[number];
type TextConstruct = Extract<NonNullable<Syntax['text']>[number], { tokenize: unknown }>;

// A token of its own, so that an escaped "\||" and a "||" in code never come to look like an edge.
const spoilerEdge: TextConstruct = {
  name: SPOILER_EDGE,
  tokenize: (effects, ok, nok) => (first) => {
    effects.enter(SPOILER_EDGE as 'data');
    effects.consume(first);
    return (second) => {
      if (second !== PIPE) return nok(second);
      effects.consume(second);
      effects.exit(SPOILER_EDGE as 'data');
      return ok;
    };
  },
};

const options: Options = {
  extensions: [gfm(), { text: { [PIPE]: spoilerEdge } }],
  mdastExtensions: [
    gfmFromMarkdown(),
    {
      enter: {
        [SPOILER_EDGE](token) {
          this.enter({ type: SPOILER_EDGE, value: '||' } as never, token);
        },
      },
      exit: {
        [SPOILER_EDGE](token) {
          this.exit(token);
        },
      },
    },
  ],
};

/** The tree holds edges of spoilers until `remarkChatFlavour` has gone over it. */
export const parseMarkdown = (text: string): Root => fromMarkdown(text, options);

const isEdge = (element: Nodes): boolean => (element.type as string) === SPOILER_EDGE;
const textOf = (value: string): PhrasingContent => ({ type: 'text', value });

/** Addresses written as they are run on to the next blank, and so over the edge of a spoiler. */
function cutAtEdge(link: Link, source: string): PhrasingContent[] {
  const start = link.position?.start.offset;
  const label = link.children[0];
  if (start === undefined || source[start] === '[' || source[start] === '<' || label?.type !== 'text') {
    return [link];
  }
  const edge = label.value.indexOf('||');
  if (edge < 0) return [link];
  const shown = label.value.slice(0, edge).replace(/[?!.,:*_~]+$/, '');
  const rest = label.value.slice(shown.length);
  const url = link.url.slice(0, link.url.length - rest.length);
  const pieces = rest
    .split(/(\|\|)/)
    .filter((piece) => piece !== '')
    .map((piece) => (piece === '||' ? ({ type: SPOILER_EDGE } as never) : textOf(piece)));
  return [{ ...link, url, children: [{ type: 'text', value: shown }] }, ...pieces];
}

function foldSpoilers(children: readonly PhrasingContent[], source: string): PhrasingContent[] {
  const out: PhrasingContent[] = [];
  let opener = -1;
  for (const child of children.flatMap((c) => (c.type === 'link' ? cutAtEdge(c, source) : [c]))) {
    if (!isEdge(child)) {
      out.push(child);
    } else if (opener >= 0 && out.length > opener + 1) {
      out.push(markedSpan({ classes: [SPOILER_CLASS] }, out.splice(opener).slice(1)));
      opener = -1;
    } else {
      // Of two edges with nothing between, the second may still open one.
      opener = out.length;
      out.push(textOf('||'));
    }
  }
  return out;
}

/** A pass over a tree fresh from `parseMarkdown`. */
export const remarkChatFlavour =
  () =>
  (tree: Root, source: string): void =>
    walk(tree, null, (element) => {
      if (element.type === 'strong' && source[element.position?.start.offset ?? -1] === '_') {
        (element as { data?: MarkedData }).data = { chat: { underline: true } };
      }
      if (!('children' in element)) return;
      const parent: Parent = element;
      if (parent.children.some((child) => isEdge(child) || child.type === 'link')) {
        parent.children = foldSpoilers(parent.children as PhrasingContent[], source);
      }
    });
