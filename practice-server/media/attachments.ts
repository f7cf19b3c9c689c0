import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Attachment } from '../../src/vocabulary/files/media';
import { videoLook } from '../../src/vocabulary/files/mediaFiles';
import { MEDIA_DIRECT } from '../../src/vocabulary/files/retention';
import { MAX_FILE_NAME_LEN, MAX_MEDIA_ATTACHMENTS_PER_MSG } from '../../src/vocabulary/limits';
import type { Place } from '../chats/threadFrames';
import type { StoredMessage } from '../chats/threads';
import { objects, text } from '../fields';
import type { Client, Hub } from '../hub';
import { readKey } from './copyKeys';
import { type CopyKey, lifeOf, type Media, mediaIn } from './mediaRecords';

/** The stored form of an attachment; undefined when the frame describes something else than was uploaded. */
function describe({ id, item, tier }: Media, given: Frame): Attachment | undefined {
  const { kind, mime, bytes, sha256 } = item;
  if (given.kind !== kind || given.mime !== mime || given.bytes !== bytes || given.sha256 !== sha256) {
    return undefined;
  }
  const direct = tier === MEDIA_DIRECT;
  const { blurhash, ...look } = videoLook(given as object);
  return {
    mediaId: id,
    kind,
    mime,
    // The name of a Direct-only attachment isn't stored on the server, just as its content isn't.
    name: direct ? '' : text(given, 'name').slice(0, MAX_FILE_NAME_LEN),
    bytes,
    sha256,
    ...look,
    ...(blurhash && !direct ? { blurhash } : {}),
    ...(tier === 'legacy' ? {} : { retention: tier }),
  };
}

interface Claim {
  readonly attachments: readonly Attachment[];
  /** Called once the message is stored: its media now belong to it. */
  settle(message: StoredMessage): void;
}

/** The media that a message brings; null when one of them doesn't exist, or this person may not send it here. */
export function claimMedia(place: Place, from: Client, frame: Frame, hub: Hub): Claim | null {
  const given = objects(frame, 'attachments');
  if (given.length > MAX_MEDIA_ATTACHMENTS_PER_MSG) return null;
  if (given.length && !place.may.attach) return null;
  const { world } = hub;
  const claimed: { media: Media; attachment: Attachment; key?: CopyKey }[] = [];
  for (const one of given) {
    const media = mediaIn(world).get(text(one, 'mediaId'));
    const attachment = media && describe(media, one);
    if (!attachment || media.message || media.deletedAt) return null;
    if (media.ownerId !== from.account.id || media.thread !== place.thread) return null;
    if (claimed.some((c) => c.media === media)) return null;
    const key = media.tier === MEDIA_DIRECT ? undefined : readKey(media, frame);
    if (media.tier !== MEDIA_DIRECT && !(key && media.content)) return null;
    claimed.push({ media, attachment, ...(key ? { key } : {}) });
  }
  return {
    attachments: claimed.map(({ attachment }) => attachment),
    settle({ id, ts }) {
      for (const { media, key } of claimed) {
        media.message = { id, ts };
        const { content } = media;
        delete media.content;
        if (content && key)
          media.copy = { id: media.id, content, until: world.now() + lifeOf(media.tier), key };
        else media.holders = new Set([from.session.id]);
      }
    },
  };
}
