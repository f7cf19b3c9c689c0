// The storage quota of each person. Media kept for one day have a quota of their own, so that they can still be sent
// when the other one is used up.
import type { World } from '../world';
import { LINK_LIFE_MS } from './links';
import { liveCopy, type Media, mediaIn, mediaLimitsIn, type Tier, type UploadItem } from './mediaRecords';

const isForADay = (tier: Tier): boolean => tier === '1d';

const ownMedia = (userId: string, forADay: boolean, world: World): Media[] =>
  [...mediaIn(world).values()].filter(
    ({ ownerId, tier }) => ownerId === userId && isForADay(tier) === forADay && tier !== 'direct',
  );

const sumOf = (items: Iterable<UploadItem>): number => [...items].reduce((sum, { bytes }) => sum + bytes, 0);

/** The media that count towards a person's quota, the largest first. */
export const keptFor = (userId: string, world: World): Media[] =>
  ownMedia(userId, false, world)
    .filter((media) => media.content || liveCopy(media, world))
    .sort((a, b) => b.item.bytes - a.item.bytes);

export const usedBytes = (userId: string, world: World): number =>
  sumOf(keptFor(userId, world).map(({ item }) => item));

/** Whether new items fit into the quota, beside stored media and uploads that may still arrive. */
export function hasRoom(userId: string, tier: Tier, items: readonly UploadItem[], world: World): boolean {
  const media = ownMedia(userId, isForADay(tier), world);
  const stored = media.filter((one) => liveCopy(one, world)).map(({ item }) => item);
  const isComing = ({ message, deletedAt, content, createdAt }: Media) =>
    !message && !deletedAt && (content || createdAt + LINK_LIFE_MS > world.now());
  // By content, as an item that is requested again is an upload that failed.
  const coming = new Map(
    [...media.filter(isComing).map(({ item }) => item), ...items].map((i) => [i.sha256, i]),
  );
  return sumOf(stored) + sumOf(coming.values()) <= mediaLimitsIn(world).quotaBytes;
}
