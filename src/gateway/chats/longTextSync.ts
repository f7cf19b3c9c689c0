import { type Clock, systemClock } from '../../platform/clock';
import { apiOf, createStore, patch } from '../../state/store';
import type { ConversationRef } from '../../vocabulary/chat/places';
import { withKey, withoutKey } from '../../vocabulary/maps';
import { KeyedTimers } from '../line/keyedTimers';
import type { Send } from '../line/sentFrames';
import type { PendingChanges } from '../pendingChanges';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { messageFrames } from './frames';
import {
  cachedVersionOf,
  type EditedAt,
  EMPTY_LONG_TEXT,
  edited,
  evicted,
  failed,
  fullTextOf,
  type LongTextCache,
  needsRequest,
  received,
  requested,
  seeded,
  statusOf,
} from './longTextCache';
import type { longTextSends } from './sends';

const LONG_TEXT_LIVE_WAIT_MS = 3000;
const LONG_TEXT_REQUEST_TIMEOUT_MS = 15_000;
const LONG_TEXT_MAX_RETRIES = 2;
const LONG_TEXT_RETRY_DEFAULT_MS = 1000;

interface LongTextSyncOptions {
  readonly send: Send<typeof longTextSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly pendingChanges: Pick<PendingChanges, 'of'>;
  readonly clock?: Clock;
}

/** One request in progress; it exists exactly as long as the cache says "loading". */
interface Fetch {
  readonly ref: ConversationRef;
  readonly askers: ((text: string | null) => void)[];
  retries: number;
}

/** Fetches the full text of long messages when somebody wants to read or edit them. */
export function createLongTextSync(options: LongTextSyncOptions) {
  const { send, awaitLive, pendingChanges, clock = systemClock } = options;
  const store = createStore({
    cache: EMPTY_LONG_TEXT,
    /** Why the last edit of a message was refused, by message id. */
    editRejections: new Map() as ReadonlyMap<string, string>,
  });
  const fetches = new Map<string, Fetch>();
  /** For each request, its timeout or the pause before it is repeated. */
  const timers = new KeyedTimers(clock);

  function finish(messageId: string, cache: LongTextCache, text: string | null): void {
    const fetch = fetches.get(messageId);
    fetches.delete(messageId);
    timers.stop(messageId);
    patch(store, { cache });
    for (const tell of fetch?.askers ?? []) tell(text);
  }

  const giveUp = (messageId: string) => finish(messageId, failed(store.get().cache, messageId), null);

  function ask(messageId: string, { ref }: Fetch): void {
    send({ type: 'message-full-req', ref, messageId });
    timers.start(messageId, LONG_TEXT_REQUEST_TIMEOUT_MS, () => giveUp(messageId));
  }

  async function startFetch(ref: ConversationRef, messageId: string, editedAt: EditedAt): Promise<void> {
    const fetch: Fetch = { ref, askers: [], retries: 0 };
    fetches.set(messageId, fetch);
    patch(store, { cache: requested(store.get().cache, ref, messageId, editedAt) });
    const live = await awaitLive(LONG_TEXT_LIVE_WAIT_MS);
    if (fetches.get(messageId) !== fetch) return;
    if (live) ask(messageId, fetch);
    else giveUp(messageId);
  }

  function reset(): void {
    timers.stopAll();
    const ended = [...fetches.values()];
    fetches.clear();
    store.reset();
    for (const { askers } of ended) for (const tell of askers) tell(null);
  }

  const actions = {
    request(ref: ConversationRef, messageId: string, editedAt?: EditedAt) {
      if (needsRequest(store.get().cache, messageId, editedAt)) void startFetch(ref, messageId, editedAt);
    },
    /** The full text, from the cache if it is there; null when it can't be fetched. */
    fetchFull(ref: ConversationRef, messageId: string, editedAt?: EditedAt): Promise<string | null> {
      const held = fullTextOf(store.get().cache, messageId, editedAt);
      if (held !== null) return Promise.resolve(held);
      actions.request(ref, messageId, editedAt);
      return new Promise((resolve) => fetches.get(messageId)?.askers.push(resolve));
    },
    seed: (ref: ConversationRef, messageId: string, editedAt: number, body: string) =>
      finish(messageId, seeded(store.get().cache, ref, messageId, editedAt, body), body),
    fullText: (messageId: string, editedAt?: EditedAt) => fullTextOf(store.get().cache, messageId, editedAt),
    status: (messageId: string, editedAt?: EditedAt) => statusOf(store.get().cache, messageId, editedAt),
    cachedVersion: (messageId: string) => cachedVersionOf(store.get().cache, messageId),
    /** Whether the server may still store or reject an edit of the message. */
    awaitsEdit: (messageId: string) =>
      (['dm-edit', 'group-edit', 'channel-edit'] as const).some((type) =>
        pendingChanges.of(type).some((edit) => edit.messageId === messageId),
      ),
    clearEditRejection: (messageId: string) =>
      patch(store, { editRejections: withoutKey(store.get().editRejections, messageId) }),
  };

  const api = apiOf(store, actions, () => ({ editRejections: store.get().editRejections }));

  const onEdited = ({ messageId, editedAt }: { messageId: string; editedAt: number }) =>
    patch(store, { cache: edited(store.get().cache, messageId, editedAt) });

  function onDeleted({ messageId }: { messageId: string }): void {
    finish(messageId, evicted(store.get().cache, messageId), null);
    actions.clearEditRejection(messageId);
  }

  const handlers: Handlers<typeof messageFrames> = {
    'message-full'(frame) {
      const { cache } = store.get();
      if (cache.has(frame.messageId)) finish(frame.messageId, received(cache, frame), frame.body);
    },
    'message-full-unavailable'({ messageId, reason, retryAfterMs = LONG_TEXT_RETRY_DEFAULT_MS }) {
      const fetch = fetches.get(messageId);
      if (!fetch) return;
      if (reason !== 'retry' || fetch.retries >= LONG_TEXT_MAX_RETRIES) {
        giveUp(messageId);
        return;
      }
      fetch.retries++;
      timers.start(messageId, retryAfterMs, () => ask(messageId, fetch));
    },
    'message-edit-rejected': (frame) =>
      patch(store, { editRejections: withKey(store.get().editRejections, frame.messageId, frame.reason) }),
    'dm-edited': onEdited,
    'group-edited': onEdited,
    'channel-edited': onEdited,
    'dm-deleted': onDeleted,
    'group-deleted': onDeleted,
    'channel-deleted': onDeleted,
  };

  return createSynchroniser({ api, frames: messageFrames, handlers, reset, dispose: reset });
}

export type LongTextSync = ReturnType<typeof createLongTextSync>;
export type LongTextApi = LongTextSync['api'];
