import type { MediaHistoryItem } from '../../src/vocabulary/files/media';
import { locateRef } from '../chats/threadFrames';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import { mediaIn, mediaLimitsIn } from './mediaRecords';
import { keptFor, usedBytes } from './room';

const PAGE_SIZE = 50;

/** The person's media that the server keeps, and the storage they take. */
function usage({ account }: Client, { world }: Hub) {
  return {
    type: 'media-usage',
    usedBytes: usedBytes(account.id, world),
    quotaBytes: mediaLimitsIn(world).quotaBytes,
    items: keptFor(account.id, world).flatMap(({ id: mediaId, item, ref, createdAt, tier, copy }) =>
      copy
        ? [
            {
              mediaId,
              bytes: item.bytes,
              conversationRef: ref,
              createdAt,
              serverUntil: copy.until,
              retention: tier,
            },
          ]
        : [],
    ),
  };
}

/** The history of media in a conversation, and the storage that one's own media take. */
export const gallery: Concern = {
  frames: {
    'media-history-req'(from, frame, hub) {
      const conversationRef = text(frame, 'conversationRef');
      const [before, beforeId] = [number(frame, 'before'), text(frame, 'beforeId')];
      const messages = locateRef(from.account, conversationRef, hub)?.thread.messages ?? [];
      const at = messages.findIndex((m) => m.id === beforeId);
      const older = messages
        .slice(0, at < 0 ? undefined : at)
        .filter((m) => m.attachments && (before === undefined || m.ts <= before));
      const items = older
        .slice(-PAGE_SIZE)
        .reverse()
        .map(
          ({ id: messageId, fromUserId, ts, attachments = [] }): MediaHistoryItem => ({
            messageId,
            fromUserId,
            ts,
            attachments,
          }),
        );
      from.send({
        type: 'media-history',
        conversationRef,
        ...(before === undefined ? {} : { before }),
        items,
        hasMore: older.length > PAGE_SIZE,
      });
    },
    'media-usage-req': (from, _frame, hub) => from.send(usage(from, hub)),
    'media-remove-server-copy'(from, frame, hub) {
      const mediaId = text(frame, 'mediaId');
      const media = mediaIn(hub.world).get(mediaId);
      if (media?.ownerId !== from.account.id) return from.send(usage(from, hub));
      delete media.copy;
      // Marked as deleted, so that devices that haven't loaded it don't ask others to upload it again.
      media.deletedAt = hub.world.now();
      from.send({ ...usage(from, hub), removed: mediaId });
    },
  },
};
