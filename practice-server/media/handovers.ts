// Brings a device that has a Direct-only item together with one that wants it. They connect through a room; the item
// itself never passes through the server.
import { MEDIA_DIRECT } from '../../src/vocabulary/files/retention';
import { MOBILE_DIRECT_RECEIVE_MAX_BYTES } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { part } from '../world';
import { noteHolder, tellState } from './directItems';
import { dropWish, waitsForTap, wishOf } from './directWishes';
import { type Media, mediaIn } from './mediaRecords';

const MOST_AT_ONCE = 3;
const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 600_000;

interface Handover {
  readonly roomId: string;
  readonly media: Media;
  readonly giver: Client;
  readonly taker: Client;
}

const runningIn = part((_: Hub) => new Set<Handover>());

/** An app in the background neither sends nor receives items, unless it is already doing so. */
const isAwake = ({ presence, transfers }: Client): boolean => presence !== 'background' || transfers === true;

function start(media: Media, giver: Client, taker: Client, hub: Hub): void {
  const handover: Handover = { roomId: newId(), media, giver, taker };
  runningIn(hub).add(handover);
  const { kind, mime, bytes, sha256 } = media.item;
  const session = {
    type: 'media-session',
    roomId: handover.roomId,
    mediaId: media.id,
    kind,
    mime,
    bytes,
    sha256,
    senderId: media.ownerId,
  };
  giver.send({ ...session, role: 'send', toOwn: giver.account === taker.account });
  taker.send({ ...session, role: 'receive', requested: wishOf(media, taker).requested });
}

function offer(media: Media, taker: Client, hub: Hub): void {
  const { holders, item, deletedAt } = media;
  if (deletedAt || !holders || holders.has(taker.session.id) || !media.placeFor(taker.account, hub)) return;
  if (!isAwake(taker) || waitsForTap(media, taker) || wishOf(media, taker).notBefore > hub.world.now())
    return;
  if (taker.mobile && item.bytes > MOBILE_DIRECT_RECEIVE_MAX_BYTES) return;
  const taking = [...runningIn(hub)].filter((handover) => handover.taker === taker);
  if (taking.length >= MOST_AT_ONCE || taking.some((handover) => handover.media === media)) return;
  const giver = [...hub.clients].find((client) => isAwake(client) && holders.has(client.session.id));
  if (giver) start(media, giver, taker, hub);
}

/** Ends a handover and tells both devices, unless one of them is gone. */
function end(handover: Handover, reason: string, hub: Hub, retryInMs?: number): void {
  const { roomId, media, giver, taker } = handover;
  runningIn(hub).delete(handover);
  const holderOwn = giver.account === taker.account;
  const ended = { type: 'media-session-end', roomId, mediaId: media.id, reason, retryInMs, holderOwn };
  for (const client of [giver, taker]) if (hub.clients.has(client)) client.send(ended);
}

function fail(handover: Handover, hub: Hub): void {
  const wish = wishOf(handover.media, handover.taker);
  const retryInMs = Math.min(FIRST_RETRY_MS * 2 ** wish.failures++, LAST_RETRY_MS);
  wish.notBefore = hub.world.now() + retryInMs;
  end(handover, 'failed', hub, retryInMs);
}

export const handovers: Concern = {
  frames: {
    'media-direct-want'(from, frame, hub) {
      const media = mediaIn(hub.world).get(text(frame, 'mediaId'));
      if (media?.tier !== MEDIA_DIRECT || !media.placeFor(from.account, hub)) return;
      // A device that asks for the item doesn't have it any more.
      media.holders?.delete(from.session.id);
      Object.assign(wishOf(media, from), { requested: true, notBefore: 0 });
      tellState(media.id, from, hub);
      offer(media, from, hub);
    },
    'media-direct-done'(from, frame, hub) {
      const handover = [...runningIn(hub)].find(({ roomId }) => roomId === frame.roomId);
      if (!handover) return;
      const { media, giver, taker } = handover;
      if (from === taker && frame.outcome === 'delivered') {
        runningIn(hub).delete(handover);
        dropWish(media, from);
        noteHolder(media, from, hub);
      } else if (from === taker && frame.outcome === 'declined') {
        Object.assign(wishOf(media, from), { declined: true, requested: false });
        end(handover, 'declined', hub);
      } else if (from === giver && frame.outcome === 'gone') {
        media.holders?.delete(from.session.id);
        end(handover, 'gone', hub);
        tellState(media.id, taker, hub);
      } else if (from === giver || from === taker) fail(handover, hub);
    },
  },
  farewell(client, hub) {
    for (const handover of runningIn(hub)) {
      if (handover.giver === client || handover.taker === client) end(handover, 'left', hub);
    }
  },
  tick(hub) {
    for (const media of mediaIn(hub.world).values()) {
      if (media.tier !== MEDIA_DIRECT) continue;
      for (const client of hub.clients) offer(media, client, hub);
    }
  },
};
