// A picture whose server copy has expired can be uploaded again by a phone that still has it.
import { isCmkSealShape } from '../../src/e2e/mediaKeys/channelKeys';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { MediaRequestState, MediaReserveRefusedReason } from '../../src/vocabulary/files/media';
import type { Concern } from '../concern';
import { objects, text, texts } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import type { Account } from '../people/accounts';
import { type Session, sessionsOf } from '../people/sessions';
import { currentEpoch, type Epoch, epochFor } from './channelEpochs';
import { lockOf, readWraps } from './copyKeys';
import { devicesOf } from './deviceKeys';
import { uploadLink } from './links';
import { type CopyKey, lifeOf, liveCopy, type Media, mediaIn } from './mediaRecords';

/** A request for an expired picture that hasn't been met yet. */
export interface Wanted {
  /** The sessions that wait for the picture. */
  readonly askers: Set<Session>;
  /** The sessions that don't have the picture, or uploaded something else. */
  readonly without: Set<Session>;
  reserve?: Reserve;
}

interface Reserve {
  readonly id: string;
  readonly session: Session;
  readonly until: number;
  readonly epoch?: Epoch;
  content?: Blob;
}

export const isWanted = ({ wanted, deletedAt }: Media): boolean => !!wanted && !deletedAt;

const readersOf = (media: Media, hub: Hub): Account[] =>
  [...hub.world.accounts.values()].filter((account) => media.placeFor(account, hub));

const wantedItem = ({ id: mediaId, ownerId: senderId, item }: Media) => {
  const { mime, bytes, sha256 } = item;
  return { mediaId, mime, bytes, sha256, senderId };
};

const mayHave = (media: Media, { session, account }: Client, hub: Hub): boolean =>
  isWanted(media) &&
  !!session.deviceKey &&
  !media.wanted?.without.has(session) &&
  !media.wanted?.askers.has(session) &&
  !!media.placeFor(account, hub);

function askDevice(client: Client, among: Iterable<Media>, hub: Hub): void {
  const items = [...among].filter((media) => mayHave(media, client, hub)).map(wantedItem);
  if (items.length) client.send({ type: 'media-wanted', items });
}

/** Ends a request and tells everybody who waits for the picture. */
function settle(media: Media, state: MediaRequestState, hub: Hub): void {
  const { askers } = media.wanted ?? {};
  delete media.wanted;
  for (const client of hub.clients) {
    if (askers?.has(client.session)) client.send({ type: 'media-request-state', mediaId: media.id, state });
  }
}

/** Notes that a device doesn't have the picture. Once no other device might have it, the request ends. */
function countOut(media: Media, session: Session, hub: Hub): void {
  const { wanted } = media;
  if (!wanted) return;
  wanted.without.add(session);
  const left = readersOf(media, hub)
    .flatMap(({ id }) => sessionsOf(id, hub))
    .some((s) => s.deviceKey && !wanted.without.has(s) && !wanted.askers.has(s));
  if (!left) settle(media, 'unservable', hub);
}

function request(media: Media | undefined, from: Client, hub: Hub): MediaRequestState {
  if (!media?.placeFor(from.account, hub)) return 'not-allowed';
  if (media.deletedAt) return 'deleted';
  if (liveCopy(media, hub.world)) return 'available';
  if (media.item.kind !== 'image' || media.tier === 'direct') return 'unservable';
  media.wanted ??= { askers: new Set(), without: new Set() };
  media.wanted.askers.add(from.session);
  return 'waiting';
}

function reserve(media: Media, from: Client, hub: Hub): object | MediaReserveRefusedReason {
  const { wanted } = media;
  if (!wanted || media.deletedAt) return 'gone';
  const place = media.placeFor(from.account, hub);
  if (!place) return 'denied';
  if (!from.session.deviceKey) return 'no-keys';
  const now = hub.world.now();
  const taken = wanted.reserve && wanted.reserve.until > now && wanted.reserve.session !== from.session;
  if (taken) return 'taken';
  const epoch = place.kind.prefix === 'channel' ? currentEpoch(place, hub) : undefined;
  const link = uploadLink(hub.world, media.item.cipherSize, (content) => {
    if (media.wanted?.reserve !== granted) return false;
    granted.content = content;
    return true;
  });
  const granted: Reserve = {
    id: newId(),
    session: from.session,
    until: link.expiresAt,
    ...(epoch ? { epoch } : {}),
  };
  wanted.reserve = granted;
  return {
    reserveId: granted.id,
    ...link,
    ...(epoch ? { epoch: epochFor(epoch, from, hub) } : { devices: devicesOf(place.audience, hub) }),
  };
}

/** The key of a picture that was uploaded again, bound to the id of its reservation. */
function readServedKey(media: Media, { id, epoch }: Reserve, frame: Frame): CopyKey | undefined {
  if (!epoch) {
    const wraps = readWraps(objects(frame, 'wraps'));
    return wraps.size ? { kind: 'wraps', lock: lockOf(media, id, wraps) } : undefined;
  }
  const { epoch: sealed, seal } = (frame.seal ?? {}) as { epoch?: unknown; seal?: unknown };
  return sealed === epoch.epoch && isCmkSealShape(seal) ? { kind: 'seal', epoch, seal } : undefined;
}

export const rerequests: Concern = {
  frames: {
    'media-rerequest'(from, frame, hub) {
      const mediaId = text(frame, 'mediaId');
      const media = mediaIn(hub.world).get(mediaId);
      const state = request(media, from, hub);
      from.send({ type: 'media-request-state', mediaId, state });
      if (!media || state !== 'waiting') return;
      for (const client of hub.clients) askDevice(client, [media], hub);
    },
    'media-have'(from, frame, hub) {
      if (frame.has !== false) return;
      for (const id of texts(frame, 'mediaIds')) {
        const media = mediaIn(hub.world).get(id);
        if (media?.placeFor(from.account, hub)) countOut(media, from.session, hub);
      }
    },
    'media-reserve-request'(from, frame, hub) {
      const mediaId = text(frame, 'mediaId');
      const media = mediaIn(hub.world).get(mediaId);
      const answer = media ? reserve(media, from, hub) : 'gone';
      from.send(
        typeof answer === 'string'
          ? { type: 'media-reserve-refused', mediaId, reason: answer }
          : { type: 'media-reserve-grant', mediaId, ...answer },
      );
    },
    'media-reserve-done'(from, frame, hub) {
      const media = mediaIn(hub.world).get(text(frame, 'mediaId'));
      const reserved = media?.wanted?.reserve;
      if (!media || reserved?.session !== from.session || reserved.id !== frame.reserveId) return;
      const key = readServedKey(media, reserved, frame);
      if (!reserved.content || !key || media.deletedAt) return;
      const { id, content, session } = reserved;
      media.copy = { id, content, key, until: hub.world.now() + lifeOf(media.tier), servedBy: session };
      settle(media, 'available', hub);
    },
    // A device uploaded something else than the picture, and isn't asked for it again.
    'media-reserve-bad'(from, frame, hub) {
      const media = mediaIn(hub.world).get(text(frame, 'mediaId'));
      const servedBy = media?.copy?.servedBy;
      if (!media?.placeFor(from.account, hub) || !servedBy) return;
      delete media.copy;
      media.wanted = { askers: new Set([from.session]), without: new Set() };
      countOut(media, servedBy, hub);
      for (const client of hub.clients) askDevice(client, [media], hub);
    },
  },
  features: { mediaRerequest: true },
  welcome: (client, hub) => askDevice(client, mediaIn(hub.world).values(), hub),
};
