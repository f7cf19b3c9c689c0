import type { ChatMessage } from './messages';

/** Readers beyond this number are shown as a count. */
export const SEEN_BY_MAX_AVATARS = 8;

/** The members who have read the newest message, without me and its author. */
export function seenByMembers<M extends { readonly userId: string }>(
  newest: Pick<ChatMessage, 'ts' | 'fromUserId'> | undefined,
  members: readonly M[],
  readMarks: ReadonlyMap<string, number> | undefined,
  myId: string | undefined,
  parked: boolean,
): readonly M[] {
  if (!newest || parked) return [];
  return members.filter(
    ({ userId }) =>
      userId !== myId && userId !== newest.fromUserId && (readMarks?.get(userId) ?? 0) >= newest.ts,
  );
}

export const seenByLabel = (members: readonly { readonly displayName: string }[]): string =>
  `Seen by ${members.map((m) => m.displayName).join(', ')}`;

/**
 * The extra rows of a thread (transfers, calls, private replies) that belong to the loaded window.
 * `newest` is given only while the window is parked on older history.
 */
export function inLoadedWindow<R extends { readonly ts: number }>(
  rows: readonly R[],
  oldestLoadedTs: number | undefined,
  hasMore: boolean,
  keep: (row: R) => boolean = () => false,
  newest?: number,
): readonly R[] {
  const from = hasMore ? oldestLoadedTs : undefined;
  if (from === undefined && newest === undefined) return rows;
  return rows.filter(
    (row) =>
      ((from === undefined || row.ts >= from) && (newest === undefined || row.ts <= newest)) || keep(row),
  );
}

/** Adds the keys of the rows that pass the test. Keys are never removed. */
export function latchedExemptions<R>(
  keys: ReadonlySet<string>,
  rows: readonly R[],
  keyOf: (row: R) => string,
  test: (row: R) => boolean,
): ReadonlySet<string> {
  const added = rows.filter((row) => test(row) && !keys.has(keyOf(row))).map(keyOf);
  return added.length > 0 ? new Set([...keys, ...added]) : keys;
}
