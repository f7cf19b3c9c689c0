// How long the server keeps pictures, videos and files. Direct-only ones never get there.
import { knownOf } from '../closedLists';

export const MEDIA_RETENTION_TIERS = ['30d', '1d'] as const;
/** From the laxest to the strictest. */
const MEDIA_RETENTION_PICKS = ['30d', '1d', 'direct'] as const;
export type RetentionTier = (typeof MEDIA_RETENTION_TIERS)[number];
export type RetentionPick = (typeof MEDIA_RETENTION_PICKS)[number];

export const MEDIA_DIRECT = 'direct';
export const DEFAULT_MEDIA_RETENTION: RetentionPick = '30d';

export const knownMediaRetention = (value: unknown): RetentionTier | undefined =>
  knownOf(MEDIA_RETENTION_TIERS, value);
export const knownMediaRetentionPick = (value: unknown): RetentionPick | undefined =>
  knownOf(MEDIA_RETENTION_PICKS, value);

export const isDirectAttachment = (att: { readonly retention?: string }): boolean =>
  att.retention === MEDIA_DIRECT;

/** The picks offered for a send; `forcedDirect`: the attachment is too large for the server. */
export function retentionPicks(offer: {
  forcedDirect?: boolean;
  direct?: boolean;
  tiers?: boolean;
}): RetentionPick[] {
  if (offer.forcedDirect && offer.direct) return [MEDIA_DIRECT];
  if (!offer.tiers) return [];
  return offer.direct ? [...MEDIA_RETENTION_PICKS] : [...MEDIA_RETENTION_TIERS];
}

/** The pick itself if it is offered, otherwise the first one offered. */
export const effectiveRetentionPick = (
  pick: RetentionPick | undefined,
  offered: readonly RetentionPick[],
): RetentionPick | undefined => (pick && offered.includes(pick) ? pick : offered[0]);

/** For attachments that were picked separately but go out in one message. Null stands for `usual`. */
export function stricterRetention(
  one: RetentionPick | null,
  other: RetentionPick | null,
  usual: RetentionPick,
): RetentionPick | null {
  const strictness = (pick: RetentionPick | null) => MEDIA_RETENTION_PICKS.indexOf(pick ?? usual);
  return strictness(other) > strictness(one) ? other : one;
}

/** Whether retention tiers apply to a conversation, named by its "dm:", "group:" or "chan:" reference. */
export const mediaTierApplies = (ref: string, channelEpochs: boolean): boolean =>
  ref.startsWith('dm:') || ref.startsWith('group:') || (ref.startsWith('chan:') && channelEpochs);

export const mediaServerCopyEnded = (item: { readonly serverUntil?: number }, now: number): boolean =>
  item.serverUntil !== undefined && now >= item.serverUntil;

export function forwardRetention(
  source: RetentionPick | undefined,
  choice: RetentionPick | undefined,
): RetentionPick | undefined {
  return source === undefined || source === '30d' ? choice : source;
}
