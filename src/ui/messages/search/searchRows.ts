// What the search screen shows: hits by conversation, their senders and snippets, and the line above them.
import { chatTag } from '../../../account/notifications/notificationTags';
import type { SearchHit, SearchState } from '../../../gateway/chats/searchSync';
import { type ChatPlace, refOf } from '../../../vocabulary/chat/places';
import type { Community } from '../../../vocabulary/community/communities';
import { MIN_SEARCH_QUERY_LEN } from '../../../vocabulary/limits';
import { groupLabel } from '../../../vocabulary/people/names';
import type { Group } from '../../../vocabulary/people/people';
import { surrogateSafeEnd } from '../../../vocabulary/text';

const SEARCH_CUT_NOTE = 'Results may be incomplete — some matches or conversations aren’t shown.';
const SEARCH_CUT_EMPTY_NOTE =
  'No matches found, but some conversations weren’t searched — results may be incomplete.';
const UNKNOWN_AUTHOR = 'Someone';

const BEFORE_MATCH = 48;
const AFTER_MATCH = 120;
const WITHOUT_MATCH = 160;

interface Named {
  readonly displayName: string;
}

/** Sources for the names of people and conversations. */
export interface SearchNames {
  /** Empty while nobody is signed in. */
  readonly selfId: string;
  readonly friends: readonly (Named & { readonly userId: string })[];
  readonly groups: ReadonlyMap<string, Pick<Group, 'name' | 'members'>>;
  readonly communities: ReadonlyMap<string, Pick<Community, 'name' | 'channels'>>;
  readonly communityRosters: ReadonlyMap<string, ReadonlyMap<string, Named>>;
  /** User ids of blocked people, whose messages are hidden. */
  readonly blockedIds: ReadonlySet<string>;
}

/** The hits of one conversation, in the server's order. */
export interface HitGroup {
  readonly key: string;
  readonly kind: ChatPlace['kind'];
  readonly label: string;
  /** Opens the conversation, as a notification's tag does; null if it can't be opened. */
  readonly tag: string | null;
  readonly hits: readonly SearchHit[];
}

export type SearchRow =
  | { readonly kind: 'head'; readonly key: string; readonly group: HitGroup }
  | { readonly kind: 'hit'; readonly key: string; readonly group: HitGroup; readonly hit: SearchHit };

const friendName = (names: SearchNames, userId: string) =>
  names.friends.find((friend) => friend.userId === userId)?.displayName;

/** The conversation's name, and whether the account has it. */
function nameOf(place: ChatPlace, names: SearchNames): readonly [label: string, isHeld: boolean] {
  const { id } = place;
  if (place.kind === 'dm') {
    const name = friendName(names, id);
    return [name ?? 'Direct message', name !== undefined];
  }
  if (place.kind === 'group') {
    const group = names.groups.get(id);
    return [group ? groupLabel(group, names.selfId) : 'Group', !!group];
  }
  const community = names.communities.get(place.communityId);
  if (!community) return ['Channel', false];
  const channel = community.channels.find((known) => known.id === id);
  return [`${community.name} › ${channel?.name ?? 'channel'}`, !!channel];
}

export function groupSearchHits(hits: readonly SearchHit[], names: SearchNames): HitGroup[] {
  const groups = new Map<string, HitGroup & { readonly hits: SearchHit[] }>();
  for (const hit of hits) {
    const { place } = hit;
    const key = refOf(place);
    const group = groups.get(key);
    if (group) {
      group.hits.push(hit);
      continue;
    }
    const [label, isHeld] = nameOf(place, names);
    groups.set(key, { key, kind: place.kind, label, tag: isHeld ? chatTag(place) : null, hits: [hit] });
  }
  return [...groups.values()];
}

/** A heading for each conversation, followed by its hits. */
export const searchRows = (groups: readonly HitGroup[]): SearchRow[] =>
  groups.flatMap((group) => [
    { kind: 'head', key: `h:${group.key}`, group },
    ...group.hits.map((hit) => ({ kind: 'hit', key: `m:${hit.messageId}`, group, hit }) as const),
  ]);

/** Null for a blocked person. */
export function searchAuthorName(hit: SearchHit, names: SearchNames): string | null {
  const { fromId, place } = hit;
  if (names.blockedIds.has(fromId)) return null;
  if (hit.fromKind === 'bot') return 'Bot';
  if (fromId === names.selfId) return 'You';
  const roster = place.kind === 'channel' ? names.communityRosters.get(place.communityId) : undefined;
  const members = place.kind === 'group' ? names.groups.get(place.id)?.members : undefined;
  return (
    friendName(names, fromId) ??
    members?.find((member) => member.userId === fromId)?.displayName ??
    roster?.get(fromId)?.displayName ??
    UNKNOWN_AUTHOR
  );
}

interface SearchSnippet {
  readonly before: string;
  readonly match: string;
  readonly after: string;
}

const start = (text: string, length: number) => text.slice(0, surrogateSafeEnd(text, length));

/** The first match of the query in a message, with the text around it. */
export function searchSnippet(body: string, query: string): SearchSnippet {
  // Comparing in lower case would shift the match behind letters that get longer there, such as "İ".
  const pattern = query.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  const found = query ? new RegExp(pattern, 'iu').exec(body) : null;
  if (!found) return { before: start(body, WITHOUT_MATCH), match: '', after: '' };
  const [match] = found;
  const from = surrogateSafeEnd(body, found.index - BEFORE_MATCH);
  const after = body.slice(found.index + match.length);
  return {
    before: `${from > 0 ? '…' : ''}${body.slice(from, found.index)}`,
    match,
    after: after.length > AFTER_MATCH ? `${start(after, AFTER_MATCH)}…` : after,
  };
}

/** The line above the hits, or in place of them, of a finished search. */
function searchDoneNote(count: number, truncated: boolean, settled: string): string | null {
  if (count > 0) return truncated ? SEARCH_CUT_NOTE : null;
  return truncated ? SEARCH_CUT_EMPTY_NOTE : `No messages match “${settled}”.`;
}

/** Whether something is typed, but too little to search for. */
export function isTooShort(draft: string): boolean {
  const { length } = draft.trim();
  return length > 0 && length < MIN_SEARCH_QUERY_LEN;
}

interface ScreenState extends Pick<SearchState, 'status' | 'results' | 'truncated'> {
  readonly draft: string;
  /** The query that was searched for last. */
  readonly settled: string;
}

/** Null if there is nothing to say or the button to retry is shown instead. */
export function searchScreenNote({ draft, status, results, truncated, settled }: ScreenState): string | null {
  if (isTooShort(draft)) return `Keep typing — at least ${MIN_SEARCH_QUERY_LEN} characters.`;
  if (status === 'idle') return 'Search across your direct messages, groups and community channels.';
  if (status === 'searching') return 'Searching…';
  if (status === 'unreachable' || !results) return null;
  return searchDoneNote(results.length, truncated, settled);
}
