// Requests to the server about media, besides their addresses: uploads, a conversation's media history, the storage
// used, and the return of expired pictures.

import type { Send, SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import type { Clock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import { createMutex } from '../../platform/locks';
import { WAITER_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import type { MediaRequestState } from '../../vocabulary/files/media';
import { given } from '../../vocabulary/given';
import type { mediaSends } from '../sends';
import type { MediaHistoryPage, MediaSyncApi, MediaUsage, UploadOutcome } from '../types';
import type { MediaFrames } from './mediaFrames';

interface QuestionsOptions {
  readonly send: Send<typeof mediaSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock: Clock;
  /** Whether this device has a registered key, without which it can't use a channel's. */
  readonly hasKey: () => boolean;
}

const NO_REPLY: UploadOutcome = { ok: false, reason: 'no-reply' };

const pageKey = (conversationRef: string, before?: number): string => `${conversationRef} ${before ?? ''}`;

/** The key for requests of which only one is open at a time. */
const ONLY = '';

export function createMediaQuestions({ hasKey, ...line }: QuestionsOptions) {
  const uploads = new Waiters<UploadOutcome, SentBy<typeof mediaSends>>(line);
  const histories = new Waiters<MediaHistoryPage | null, SentBy<typeof mediaSends>>(line);
  const usages = new Waiters<MediaUsage | null, SentBy<typeof mediaSends>>(line);
  const removals = new Set<string>();
  const removing = new Waiters<MediaUsage | null, SentBy<typeof mediaSends>>({
    ...line,
    onEnd: (mediaId) => removals.delete(mediaId),
  });
  const rerequests = new Waiters<MediaRequestState, SentBy<typeof mediaSends>>(line);
  const usageListeners = createListeners<MediaUsage>();
  const stateListeners = createListeners<{ mediaId: string; state: MediaRequestState }>();
  /** Responses to upload requests don't say what they answer, so the next request waits for the last response. */
  let inTurn = createMutex();
  let life = 0;

  const askUpload = (frame: SentBy<typeof mediaSends>): Promise<UploadOutcome> =>
    uploads.ask(ONLY, { frame, offline: { ok: false, reason: 'offline' }, noReply: NO_REPLY });

  const askUsage = (
    frame: SentBy<typeof mediaSends>,
    waiters: Waiters<MediaUsage | null, SentBy<typeof mediaSends>>,
    key: string,
  ) => waiters.ask(key, { frame, offline: null });

  const actions = {
    requestUpload(conversationRef, items, retention) {
      const begun = life;
      return inTurn(() =>
        begun === life
          ? askUpload({
              type: 'media-upload-request',
              conversationRef,
              items,
              ...(retention ? { retention } : {}),
              ...(hasKey() ? { epochs: true } : {}),
            })
          : NO_REPLY,
      );
    },
    requestMediaHistory: (conversationRef, before, beforeId) =>
      histories.ask(pageKey(conversationRef, beforeId === undefined ? undefined : before), {
        liveMs: WAITER_TIMEOUT_MS,
        frame: { type: 'media-history-req', conversationRef, before, beforeId },
        offline: null,
      }),
    requestUsage: () => askUsage({ type: 'media-usage-req' }, usages, ONLY),
    removeServerCopy(mediaId) {
      removals.add(mediaId);
      return askUsage({ type: 'media-remove-server-copy', mediaId }, removing, mediaId);
    },
    onUsage: usageListeners.add,
    requestMedia: (conversationRef, messageId, mediaId) =>
      rerequests.ask(mediaId, {
        frame: { type: 'media-rerequest', conversationRef, messageId, mediaId },
        offline: 'retry',
      }),
    onRequestState: (listener) => stateListeners.add(({ mediaId, state }) => listener(mediaId, state)),
  } satisfies Partial<MediaSyncApi>;

  return {
    actions,
    onGrant({ items: grants, devices, legacy, tier, epoch }: MediaFrames['media-upload-grant']) {
      uploads.end(ONLY, { ok: true, grants, ...given({ devices, legacy, tier, epoch }) });
    },
    onRefused({ reason, usedBytes, quotaBytes }: MediaFrames['media-upload-refused']) {
      const refusal = { reason, ...given({ usedBytes, quotaBytes }) };
      uploads.end(ONLY, { ok: false, reason: 'refused', refusal });
    },
    onHistory({ conversationRef, before, items, hasMore }: MediaFrames['media-history']) {
      histories.end(pageKey(conversationRef, before), { items, hasMore, ...given({ before }) });
    },
    onUsage({ usedBytes, quotaBytes, items, removed }: MediaFrames['media-usage']) {
      const usage = { usedBytes, quotaBytes, items, ...given({ removed }) };
      usages.end(ONLY, usage);
      for (const mediaId of [...removals]) {
        // A list made before the removal says nothing about it.
        if (removed === mediaId || !items.some((item) => item.mediaId === mediaId))
          removing.end(mediaId, usage);
      }
      usageListeners.call(usage);
    },
    onState({ mediaId, state }: MediaFrames['media-request-state']) {
      rerequests.end(mediaId, state);
      stateListeners.call({ mediaId, state });
    },
    /** Responses to requests of an earlier connection don't arrive any more. */
    onAuthOk: () => rerequests.endSent('retry'),
    reset() {
      life++;
      inTurn = createMutex();
      uploads.endAll(NO_REPLY);
      histories.endAll(null);
      usages.endAll(null);
      removing.endAll(null);
      rerequests.endAll('retry');
    },
  };
}
