import type { PhrasingContent, Root } from 'mdast';
import type { Mention } from '../../../vocabulary/chat/messages';
import { UNSPACED_LETTERS } from '../../../vocabulary/text';
import { MENTION_CLASS, markedSpan, walk } from './chatMarkup';

interface MentionSpan {
  /** Position of the "@". */
  readonly start: number;
  /** Position just after the name. */
  readonly end: number;
  readonly entry: Mention;
}

type Mentions = readonly Mention[];

/**
 * Letters with which a longer word would go on. Scripts without blanks are left out: "@田中さん" and "@김민수님" mention 田中 and
 * 김민수.
 */
const IN_WORD = new RegExp(`(?![${UNSPACED_LETTERS}])[\\p{L}\\p{N}_]`, 'u');
const isInWord = (unit: string | undefined) => unit !== undefined && IN_WORD.test(unit);

/** Finds the message's own mentions in a text; no other word after an "@" is special. */
export function findMentionSpans(text: string, mentions: Mentions): MentionSpan[] {
  let at = text.indexOf('@');
  if (at < 0 || mentions.length === 0) return [];
  const byName = new Map<string, Mention>();
  for (const entry of mentions) {
    if (entry.name !== '' && !byName.has(entry.name)) byName.set(entry.name, entry);
  }
  const lengths = [...new Set([...byName.keys()].map((name) => name.length))].sort((a, b) => b - a);
  const mentionAt = (start: number): MentionSpan | undefined => {
    if (isInWord(text[start - 1])) return undefined;
    for (const length of lengths) {
      const end = start + 1 + length;
      if (isInWord(text[end])) continue;
      const entry = byName.get(text.slice(start + 1, end));
      if (entry) return { start, end, entry };
    }
    return undefined;
  };
  const spans: MentionSpan[] = [];
  while (at >= 0) {
    const span = mentionAt(at);
    if (span) spans.push(span);
    at = text.indexOf('@', span?.end ?? at + 1);
  }
  return spans;
}

function mentionElement({ userId, name, kind }: Mention, selfId: string | undefined): PhrasingContent {
  const classes = [MENTION_CLASS];
  if (kind === 'bot') classes.push('bot');
  else if (userId === selfId) classes.push('me');
  return markedSpan({ classes, userId, name }, [{ type: 'text', value: `@${name}` }]);
}

/** The elements that replace a text; null if it has no mention. */
function splitMentions(
  text: string,
  mentions: Mentions,
  selfId: string | undefined,
): PhrasingContent[] | null {
  const spans = findMentionSpans(text, mentions);
  if (spans.length === 0) return null;
  const pieces: PhrasingContent[] = [];
  let done = 0;
  const pushText = (to: number) => {
    if (to > done) pieces.push({ type: 'text', value: text.slice(done, to) });
  };
  for (const { start, end, entry } of spans) {
    pushText(start);
    pieces.push(mentionElement(entry, selfId));
    done = end;
  }
  pushText(text.length);
  return pieces;
}

export const remarkMention =
  ({ mentions, selfId }: { readonly mentions: Mentions; readonly selfId?: string | undefined }) =>
  (tree: Root): void => {
    if (mentions.length === 0) return;
    walk(tree, (element, parent) => {
      if (element.type !== 'text' || !parent || !element.value.includes('@')) return;
      const pieces = splitMentions(element.value, mentions, selfId);
      if (pieces) parent.children.splice(parent.children.indexOf(element), 1, ...pieces);
    });
  };
