// The chat's own flavour of Markdown: spoilers between "||", underline between "__", and what guards the
// screens against the markup and the links of strangers.
import type { Data, Link, Nodes, Parent, PhrasingContent, Root } from 'mdast';
import { fromMarkdown, type Options } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';
import { type ParsedUrl, parseUrl } from '../../../platform/url';
import { stripInvisible } from '../../../vocabulary/invisible';

export { type FormatId, MARKUP_ACTIONS, type MarkupEdit } from './markupActions';

export const MENTION_CLASS = 'mention';
export const SPOILER_CLASS = 'spoiler';

/** What a pass makes of an emphasis that Markdown itself has no element for. */
export interface ChatMark {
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

export type Visitor = (element: Nodes, parent: Parent | undefined) => void;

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

// Links

const APP_LINK = /^rozerivu:\/\/(?:invite|friend)\//;

/** The address to open, or an empty text for one that must not be opened from a message. */
export function urlTransform(url: string): string {
  const parsed = parseUrl(stripInvisible(url).trim());
  if (!parsed) return '';
  const { protocol, href } = parsed;
  const web = protocol === 'https:' || protocol === 'http:' || protocol === 'mailto:';
  return web || APP_LINK.test(href) ? href : '';
}

const bareHost = (host: string) => host.replace(/^www\./, '').replace(/\.$/, '');
const hostOfUrl = ({ protocol, pathname, hostname }: ParsedUrl) =>
  protocol === 'mailto:' ? pathname.slice(pathname.lastIndexOf('@') + 1).toLowerCase() : hostname;

// Repetitions are bounded: a long text without a host in it must not be searched again from each letter.
const NAMED_HOST =
  /https?:[/\\]+([^\s/?#\\()<>"',;]+)\S*|(?:[\p{L}\p{M}\p{N}-]{1,63}\.){1,8}(\p{L}{2,24}|xn--[a-z\d-]{1,59})(?![\p{L}\p{N}])(?:[/?#\\]\S*)?/giu;

/** "README.md" and "Node.js" look like hosts, but name a file or a thing. */
const FILE_ENDING =
  /^(?:c|cc|cpp|cs|css|csv|docx?|gif|go|h|html?|ini|java|jpe?g|js|json|jsx|kt|log|md|mjs|mp3|mp4|pdf|php|png|py|rb|rs|sh|sql|svg|toml|ts|tsx|txt|wasm|webp|xlsx?|xml|ya?ml|zip)$/i;

/** The host that a link leads to, when its text names another one. */
export function deceptiveLinkHost(visibleText: string, href: string): string | undefined {
  const target = parseUrl(href);
  if (!target) return undefined;
  const host = hostOfUrl(target);
  let text = stripInvisible(visibleText).normalize('NFKC').replaceAll('。', '.');
  if (target.protocol === 'mailto:') text = text.replace(/^\S*@/, '');
  const differs = (name: string) => {
    const named = parseUrl(`http://${name}`)?.hostname;
    return named !== undefined && bareHost(named) !== bareHost(host);
  };
  for (const [written, authority, ending] of text.matchAll(NAMED_HOST)) {
    if (authority !== undefined) {
      // What stands before an "@" is no host, but is read as one.
      if (authority.split('@').some(differs)) return host;
    } else if (!FILE_ENDING.test(ending ?? '') && differs(written.replace(/[/?#\\].*$/s, ''))) {
      return host;
    }
  }
  return undefined;
}

// Guards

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

const DELIMITER = /^[ \t]*(?:[#>+=-]|\d{1,9}[.)])|([*_~`])\1*|[|[\]<>&]/gm;
const countDelimiters = (text: string) => text.match(DELIMITER)?.length ?? 0;

// The parser's time grows with the square of these. A dense message holds some fifty delimiters.
const MAX_DELIMITERS = 300;
const MAX_DELIMITERS_WITH_CODE = 1000;
const MAX_LINES = 4000;

export function tooManyDelimiters(text: string): boolean {
  const count = countDelimiters(text);
  if (count > MAX_DELIMITERS_WITH_CODE || text.split('\n', MAX_LINES + 1).length > MAX_LINES) return true;
  // A longer text has more room for them.
  const most = Math.max(MAX_DELIMITERS, text.length / 8);
  return count > most && countDelimiters(withoutFencedCode(text)) > most;
}

/** A fence with nothing in it would be drawn as an empty box: better what was typed. */
export function isEmptyCodeFence(text: string): boolean {
  const [opener = '', ...rest] = text.trim().split('\n');
  const fence = openedFence(opener);
  if (!fence) return false;
  const inside = rest.join('\n').trim();
  return inside === '' || closesFence(inside, fence);
}
