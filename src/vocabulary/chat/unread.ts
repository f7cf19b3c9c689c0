export interface UnreadTotals {
  readonly count: number;
  readonly mentions: number;
}

/** Unread messages or mentions per conversation; a missing one is 0. */
export type Counts = ReadonlyMap<string, number>;

export const sumOf = (ids: readonly string[], counts: Counts): number =>
  ids.reduce((sum, id) => sum + (counts.get(id) ?? 0), 0);

export const communityUnreadTotals = (
  channelIds: readonly string[],
  unread: Counts,
  mentions: Counts,
): UnreadTotals => ({ count: sumOf(channelIds, unread), mentions: sumOf(channelIds, mentions) });

export const unreadSpoken = ({ count, mentions }: UnreadTotals): string =>
  mentions > 0 ? `${count} unread, ${mentions} mention you` : `${count} unread`;

/** A badge has no room for longer counts. */
const BADGE_CAP = 99;

export const unreadBadgeText = ({ count, mentions }: UnreadTotals, cap = BADGE_CAP): string =>
  `${mentions > 0 ? '@' : ''}${count > cap ? `${cap}+` : count}`;
