import { isWrapShape } from '../../src/e2e/mediaKeys/mediaWrap';
import type { MediaUnavailableReason } from '../../src/vocabulary/files/media';
import type { Concern } from '../concern';
import { objects, text } from '../fields';
import type { Client, Hub } from '../hub';
import { epochFor } from './channelEpochs';
import { replaceWrap, requestWrap, takeWrap } from './keyRequests';
import { downloadLink } from './links';
import { type Copy, liveCopy, type Media, mediaIn } from './mediaRecords';
import { isWanted } from './rerequests';

/** The fields of the answer that lead to the key; undefined while the key isn't wrapped for this device. */
function keyFor({ key }: Copy, from: Client, hub: Hub): object | undefined {
  if (key.kind === 'plain') return { keyEnvelope: key.keyEnvelope };
  if (key.kind === 'seal') {
    const epoch = epochFor(key.epoch, from, hub);
    return 'wrap' in epoch ? { epoch: { ...epoch, seal: key.seal } } : undefined;
  }
  const { deviceKey } = from.session;
  const wrap = deviceKey && key.lock.wraps.get(deviceKey.keyId);
  if (!wrap) requestWrap(key.lock, from.session, hub);
  return wrap ? { wrap } : undefined;
}

function answerTo(media: Media | undefined, from: Client, hub: Hub): object | MediaUnavailableReason {
  if (!media?.placeFor(from.account, hub)) return 'not-allowed';
  if (media.deletedAt) return 'deleted';
  if (!media.message) return 'retry';
  const copy = liveCopy(media, hub.world);
  if (!copy) return isWanted(media) ? 'requested' : 'expired';
  const key = keyFor(copy, from, hub);
  if (!key) return 'need-key';
  return {
    ...downloadLink(hub.world, () => liveCopy(media, hub.world)?.content),
    ...key,
    ...(copy.id === media.id ? {} : { servedAs: copy.id }),
  };
}

/** The key of the server copy with this id, which is the media's own or that of a later copy. */
function lockNamed(copyId: string, hub: Hub) {
  for (const { copy } of mediaIn(hub.world).values()) {
    if (copy?.id === copyId) return copy.key.kind === 'wraps' ? copy.key.lock : undefined;
  }
  return undefined;
}

export const downloads: Concern = {
  frames: {
    'media-fetch'(from, frame, hub) {
      const mediaId = text(frame, 'mediaId');
      const answer = answerTo(mediaIn(hub.world).get(mediaId), from, hub);
      from.send(
        typeof answer === 'string'
          ? { type: 'media-unavailable', mediaId, reason: answer }
          : { type: 'media-url', mediaId, ...answer },
      );
    },
    'media-key-wrap'(from, frame, hub) {
      for (const item of objects(frame, 'items')) {
        const lock = lockNamed(text(item, 'mediaId'), hub);
        const wrap = text(item, 'wrap');
        if (lock && isWrapShape(wrap)) takeWrap(lock, from, text(item, 'forKeyId'), wrap, hub);
      }
    },
    'media-key-bad'(from, frame, hub) {
      const lock = lockNamed(text(frame, 'mediaId'), hub);
      if (lock?.mayOpen(from.account, hub)) replaceWrap(lock, from.session, hub);
    },
  },
};
