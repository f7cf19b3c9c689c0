export interface UnreadTotals {
  readonly count: number;
  readonly mentions: number;
}

type Counts = ReadonlyMap<string, number> | undefined;

const sum = (values: Iterable<number>): number => {
  let total = 0;
  for (const value of values) total += value;
  return total;
};

export function communityUnreadTotals(
  channelIds: readonly string[],
  unread: Counts,
  mentions: Counts,
): UnreadTotals {
  const of = (counts: Counts) => sum(channelIds.map((id) => counts?.get(id) ?? 0));
  return { count: of(unread), mentions: of(mentions) };
}

export const unreadSpoken = ({ count, mentions }: UnreadTotals): string =>
  mentions > 0 ? `${count} unread, ${mentions} mention you` : `${count} unread`;

/** A badge has no room for longer counts. */
const BADGE_CAP = 99;

export const unreadBadgeText = ({ count, mentions }: UnreadTotals, cap = BADGE_CAP): string =>
  `${mentions > 0 ? '@' : ''}${count > cap ? `${cap}+` : count}`;
