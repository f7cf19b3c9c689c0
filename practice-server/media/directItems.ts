// Direct-only media go from device to device. The server knows which devices have an item, but not its content.
import type { MediaDirectState } from '../../src/vocabulary/files/media';
import { MEDIA_DIRECT } from '../../src/vocabulary/files/retention';
import { MOBILE_DIRECT_RECEIVE_MAX_BYTES } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { texts } from '../fields';
import type { Client, Hub } from '../hub';
import { waitsForTap } from './directWishes';
import { type Media, mediaIn } from './mediaRecords';

const hasIt = (media: Media, userId: string, { world }: Hub): boolean =>
  [...(media.holders ?? [])].some((id) => world.sessions.get(id)?.accountId === userId);

const isHeld = ({ holders = new Set() }: Media, { world }: Hub): boolean =>
  [...holders].some((id) => world.sessions.has(id));

function stateFor(media: Media | undefined, client: Client, hub: Hub): MediaDirectState {
  const { account, session, mobile } = client;
  if (!media?.placeFor(account, hub) || media.tier !== MEDIA_DIRECT) return 'not-allowed';
  if (media.deletedAt) return 'deleted';
  if (media.holders?.has(session.id)) return 'delivered';
  if (mobile && media.item.bytes > MOBILE_DIRECT_RECEIVE_MAX_BYTES) return 'phone-too-large';
  if (!isHeld(media, hub)) return 'unservable';
  return waitsForTap(media, client) ? 'tap' : 'waiting';
}

/** Sends a device the state of a Direct-only item, as seen from there. */
export function tellState(mediaId: string, to: Client, hub: Hub): void {
  const media = mediaIn(hub.world).get(mediaId);
  const state = stateFor(media, to, hub);
  const others = media?.placeFor(to.account, hub)?.audience.filter((id) => id !== media.ownerId) ?? [];
  to.send({
    type: 'media-direct-state',
    mediaId,
    state,
    // Only the sender learns who has received it.
    ...(media?.ownerId === to.account.id
      ? { delivery: others.map((userId) => ({ userId, delivered: hasIt(media, userId, hub) })) }
      : {}),
  });
}

/** Records that a device has an item, and tells the other devices of its owner and those of the sender. */
export function noteHolder(media: Media, { account, session }: Client, hub: Hub): void {
  media.holders?.add(session.id);
  for (const client of [...hub.clientsOf(account.id), ...hub.clientsOf(media.ownerId)]) {
    tellState(media.id, client, hub);
  }
}

export const directItems: Concern = {
  frames: {
    'media-direct-status-req'(from, frame, hub) {
      for (const id of texts(frame, 'mediaIds')) tellState(id, from, hub);
    },
  },
  features: { mediaDirect: true },
};
