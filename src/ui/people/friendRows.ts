// The rows of the Friends tab and their order.
import { compareText } from '../../platform/locale';
import type { Friend, RequestEntry } from '../../vocabulary/people/people';
import { presenceRank } from '../../vocabulary/people/presence';
import type { Segment } from '../controls/listWidgets';

export type FriendSegment = 'friends' | 'pending' | 'blocked';

interface FriendLists {
  readonly friends: readonly Friend[];
  readonly incoming: readonly RequestEntry[];
  readonly outgoing: readonly RequestEntry[];
  readonly blocked: readonly RequestEntry[];
}

export type FriendRow =
  | { readonly kind: 'friend'; readonly person: Friend }
  | { readonly kind: 'incoming'; readonly person: RequestEntry }
  | { readonly kind: 'outgoing' | 'blocked'; readonly person: RequestEntry }
  | { readonly kind: 'heading'; readonly text: string };

/** By presence, those online first, then by name. */
export const sortFriends = (friends: readonly Friend[]): Friend[] =>
  friends.toSorted(
    (a, b) => presenceRank(a.status) - presenceRank(b.status) || compareText(a.displayName, b.displayName),
  );

export function friendSegments(lists: FriendLists): Segment<FriendSegment>[] {
  const { friends, incoming, outgoing, blocked } = lists;
  const segments: Segment<FriendSegment>[] = [
    { key: 'friends', label: 'Friends', count: friends.length },
    {
      key: 'pending',
      label: 'Pending',
      // Incoming requests have a badge instead.
      count: incoming.length === 0 ? outgoing.length : undefined,
      badge: incoming.length,
    },
  ];
  if (blocked.length > 0) segments.push({ key: 'blocked', label: 'Blocked', count: blocked.length });
  return segments;
}

const rowsOf = (kind: 'incoming' | 'outgoing' | 'blocked', people: readonly RequestEntry[]): FriendRow[] =>
  people.map((person) => ({ kind, person }));

const under = (text: string, rows: readonly FriendRow[]): FriendRow[] =>
  rows.length > 0 ? [{ kind: 'heading', text }, ...rows] : [];

export function friendRows(segment: FriendSegment, lists: FriendLists): FriendRow[] {
  if (segment === 'friends') return sortFriends(lists.friends).map((person) => ({ kind: 'friend', person }));
  if (segment === 'blocked') return rowsOf('blocked', lists.blocked);
  return [
    ...under('Incoming', rowsOf('incoming', lists.incoming)),
    ...under('Sent', rowsOf('outgoing', lists.outgoing)),
  ];
}

export const friendRowKey = (row: FriendRow): string =>
  row.kind === 'heading' ? `heading ${row.text}` : `${row.kind} ${row.person.userId}`;
