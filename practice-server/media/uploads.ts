import type { MediaUploadRefusedReason } from '../../src/vocabulary/files/media';
import {
  isPlausibleFileSize,
  isPlausibleMediaSize,
  isSha256,
  isVideoMime,
  normalizeFileMime,
  PREPARABLE_MIMES,
} from '../../src/vocabulary/files/mediaFiles';
import { knownMediaRetentionPick, MEDIA_DIRECT } from '../../src/vocabulary/files/retention';
import { MAX_DIRECT_FILE_BYTES, MAX_MEDIA_ATTACHMENTS_PER_MSG } from '../../src/vocabulary/limits';
import { locateRef, type Place, samePlace } from '../chats/threadFrames';
import type { Concern } from '../concern';
import { number, objects, text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { currentEpoch, epochFor } from './channelEpochs';
import { devicesOf } from './deviceKeys';
import { uploadLink } from './links';
import { type Media, mediaIn, mediaLimitsIn, type Tier, type UploadItem } from './mediaRecords';
import { hasRoom, usedBytes } from './room';

const UNSENT_LIFE_MS = 3_600_000;
const TAG_BYTES = 16;

type Item = UploadItem | MediaUploadRefusedReason;

function readItem(frame: Parameters<typeof text>[0], direct: boolean): Item {
  const [kind, mime, sha256] = [text(frame, 'kind') || 'image', text(frame, 'mime'), text(frame, 'sha256')];
  const [bytes, cipherSize] = [number(frame, 'bytes') ?? 0, number(frame, 'cipherSize') ?? 0];
  if (kind !== 'image' && kind !== 'video' && kind !== 'file') return 'kind-off';
  const fits = direct
    ? bytes > 0 && bytes <= MAX_DIRECT_FILE_BYTES
    : kind === 'image'
      ? isPlausibleMediaSize(bytes)
      : isPlausibleFileSize(bytes);
  if (!fits) return 'too-large';
  const typeFits =
    kind === 'image'
      ? PREPARABLE_MIMES.has(mime)
      : kind === 'video'
        ? isVideoMime(mime)
        : mime === normalizeFileMime(mime);
  const chunks = (cipherSize - bytes) / TAG_BYTES;
  const sealed = Number.isInteger(chunks) && chunks >= 1 && chunks <= bytes;
  return typeFits && sealed && isSha256(sha256) ? { kind, mime, bytes, cipherSize, sha256 } : 'denied';
}

/** The fields of an upload grant that say how the key reaches the readers. */
function keyRoad(place: Place, tier: Tier, from: Client, hub: Hub) {
  if (tier === MEDIA_DIRECT) return {};
  if (place.kind.prefix === 'channel') return { epoch: epochFor(currentEpoch(place, hub), from, hub) };
  return tier === 'legacy'
    ? { devices: [], legacy: true }
    : { devices: devicesOf(place.audience, hub), legacy: false };
}

export const uploads: Concern = {
  frames: {
    'media-upload-request'(from, frame, hub) {
      const { world, mischief } = hub;
      const me = from.account;
      const refuse = (reason: MediaUploadRefusedReason, usage = {}) =>
        from.send({ type: 'media-upload-refused', reason, ...usage });
      const place = locateRef(me, text(frame, 'conversationRef'), hub);
      if (!place?.may.attach) return refuse('denied');
      const inChannel = place.kind.prefix === 'channel';
      const asked = knownMediaRetentionPick(frame.retention) ?? '30d';
      const tier: Tier = asked !== MEDIA_DIRECT && mischief.features.mediaTiers === false ? 'legacy' : asked;
      if (tier === MEDIA_DIRECT && mischief.features.mediaDirect === false) return refuse('direct-off');
      // Without a device key the sender could neither make the channel's key nor have it.
      if (inChannel && tier !== MEDIA_DIRECT && (frame.epochs !== true || !from.session.deviceKey)) {
        return refuse('channel-key');
      }
      const read = objects(frame, 'items').map((item) => readItem(item, tier === MEDIA_DIRECT));
      const wrong = read.find((item) => typeof item === 'string');
      if (wrong) return refuse(wrong);
      const items = read as UploadItem[];
      if (!items.length || items.length > MAX_MEDIA_ATTACHMENTS_PER_MSG) return refuse('denied');
      if (tier !== MEDIA_DIRECT && !hasRoom(me.id, tier, items, world)) {
        // Nothing can be removed to make room here, as the media kept for a day expire by themselves.
        if (tier === '1d') return refuse('rate');
        const { quotaBytes } = mediaLimitsIn(world);
        return refuse('quota', { usedBytes: usedBytes(me.id, world), quotaBytes });
      }
      const epoch = inChannel && tier !== MEDIA_DIRECT ? currentEpoch(place, hub) : undefined;
      const granted = items.map((item) => {
        const media: Media = {
          id: newId(),
          item,
          ownerId: me.id,
          thread: place.thread,
          ref: place.ref,
          placeFor: samePlace(place),
          tier,
          createdAt: world.now(),
          ...(epoch ? { epoch } : {}),
        };
        mediaIn(world).set(media.id, media);
        if (tier === MEDIA_DIRECT) return { mediaId: media.id };
        const { url, headers } = uploadLink(world, item.cipherSize, (content) => {
          // Media can't be replaced once a message shows them.
          if (media.message || media.deletedAt) return false;
          media.content = content;
          return true;
        });
        return { mediaId: media.id, url, headers };
      });
      from.send({ type: 'media-upload-grant', items: granted, tier, ...keyRoad(place, tier, from, hub) });
    },
  },
  features: {
    mediaAttachments: true,
    mediaTiers: true,
    unifiedFiles: true,
    videoAttachments: true,
    forwardMedia: true,
  },
  tick({ world }, _since, now) {
    for (const [id, media] of mediaIn(world)) {
      if (!media.message && !media.deletedAt && media.createdAt + UNSENT_LIFE_MS < now)
        mediaIn(world).delete(id);
      if (media.copy && media.copy.until <= now) delete media.copy;
    }
  },
};
