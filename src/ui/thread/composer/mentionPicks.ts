// Finds the people whose name is being typed, and decides which of those picked are mentioned in the final text.
import { compareText } from '../../../platform/locale';
import type { Mention } from '../../../vocabulary/chat/messages';
import { fold } from '../../../vocabulary/text';
import { findMentionSpans } from '../body/mentionSpans';
import type { MentionCandidate } from '../threadAuthors';
import type { CaretText, TextSpan } from './fieldText';

interface MentionQuery {
  readonly query: string;
  /** Position of the "@". */
  readonly start: number;
}

const MAX_MENTION_QUERY = 32;

/** The "@…" being typed right before the caret. */
export function detectMentionQuery(
  text: string,
  caret: number,
  excluded: readonly TextSpan[] = [],
): MentionQuery | null {
  // Looks no further back than a query reaches, so that a keystroke costs the same in a long text.
  const from = Math.max(0, caret - MAX_MENTION_QUERY - 1);
  const near = text.slice(from, caret);
  const at = near.lastIndexOf('@');
  if (at < 0) return null;
  const query = near.slice(at + 1);
  const start = from + at;
  if (query.includes('\n') || (start > 0 && !/\s/.test(text.charAt(start - 1)))) return null;
  return excluded.some((span) => span.start <= start && start < span.end) ? null : { query, start };
}

type Order<T> = (a: T, b: T) => number;

/** The first items in this order. Doesn't sort them all, as a large community has thousands of members. */
function firstOf<T>(items: readonly T[], order: Order<T>, limit: number): readonly T[] {
  const kept: T[] = [];
  for (const item of items) {
    let place = kept.length;
    while (place > 0 && order(item, kept[place - 1]!) < 0) place--;
    kept.splice(place, 0, item);
    if (kept.length > limit) kept.pop();
  }
  return kept;
}

const byName: Order<MentionCandidate> = (a, b) => compareText(a.name, b.name);

/** The best matches first: names that begin with the query, then those that hold it. */
export function searchMentions(
  candidates: readonly MentionCandidate[],
  query: string,
  limit = 8,
): readonly MentionCandidate[] {
  if (query === '') return firstOf(candidates, byName, limit);
  const wanted = fold(query);
  if (wanted.trim() === '') return [];
  const placeIn = (name: string) => fold(name).indexOf(wanted);
  const rank = ({ name }: MentionCandidate) => (placeIn(name) === 0 ? 0 : 1);
  return firstOf(
    candidates.filter(({ name }) => placeIn(name) >= 0),
    (a, b) => rank(a) - rank(b) || a.name.length - b.name.length || byName(a, b),
    limit,
  );
}

/** A person and a bot may have the same id. */
export const mentionKey = ({ kind, userId }: Pick<Mention, 'kind' | 'userId'>): string =>
  `${kind === 'bot' ? 'bot' : 'user'}:${userId}`;

/** Puts a picked name where its query stands. */
export function applyMentionPick(text: string, start: number, end: number, name: string): CaretText {
  const before = `${text.slice(0, start)}@${name} `;
  return { text: before + text.slice(end), caret: before.length };
}

/**
 * The picks whose name still stands in the text, whatever follows it, as in "@Anns". The longest name counts: "@Anna"
 * doesn't mention Ann where somebody is called Anna, nor does "@Ann Lee".
 */
export function survivingMentions(
  text: string,
  picks: readonly Mention[],
  known: readonly Mention[],
): Mention[] | undefined {
  if (picks.length === 0) return undefined;
  const whole = new Map(findMentionSpans(text, known).map(({ start, entry }) => [start, entry.name]));
  const named = Array.from(text.matchAll(/@/g), ({ index }) => {
    // "@Annas" is Anna's, whoever was picked. After a whole name, as in "@Ann Leeds", only a picked one may be longer.
    const people = whole.has(index) ? picks : [...picks, ...known];
    const begun = people.map(({ name }) => name).filter((name) => text.startsWith(name, index + 1));
    return begun.reduce((a, b) => (b.length > a.length ? b : a), whole.get(index) ?? '');
  });
  const kept = new Map<string, Mention>();
  // Of two people with one name, the one picked last is meant.
  for (const pick of [...picks].reverse()) {
    const key = mentionKey(pick);
    const at = named.indexOf(pick.name);
    if (kept.has(key) || at < 0) continue;
    named.splice(at, 1);
    const { userId, name, kind } = pick;
    kept.set(key, kind === 'bot' ? { userId, name, kind } : { userId, name });
  }
  return kept.size > 0 ? [...kept.values()].reverse() : undefined;
}
