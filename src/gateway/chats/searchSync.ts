import { type Cancel, type Clock, systemClock } from '../../platform/clock';
import { apiOf, createStore, patch } from '../../state/store';
import { type ChatPlace, type ConversationRef, placeOfRef } from '../../vocabulary/chat/places';
import { MIN_SEARCH_QUERY_LEN } from '../../vocabulary/limits';
import { connectionFrames } from '../line/frames';
import type { Send } from '../line/sentFrames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { isSecretDmFrame } from './dmSync';
import { type EditedFrame, messageFrames } from './frames';
import type { searchSends } from './sends';

const SEARCH_LIVE_WAIT_MS = 3000;
const SEARCH_TIMEOUT_MS = 12_000;

/** A message that was found, as frames have it. */
export interface FoundMessage extends Omit<SearchHit, 'place'> {
  readonly conv: ConversationRef;
  /** Given for hits in channels. */
  readonly communityId?: string;
}

export interface SearchHit {
  readonly place: ChatPlace;
  readonly messageId: string;
  readonly fromId: string;
  readonly fromKind?: 'bot';
  readonly body: string;
  readonly ts: number;
}

type SearchStatus = 'idle' | 'searching' | 'done' | 'unreachable';

export interface SearchState {
  readonly query: string;
  /** The results of the last answered search stay until the next answer. */
  readonly results: readonly SearchHit[] | null;
  readonly status: SearchStatus;
  /** The server left some matches or conversations out. */
  readonly truncated: boolean;
}

interface SearchSyncOptions {
  readonly send: Send<typeof searchSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock?: Clock;
}

const NO_SEARCH: SearchState = { query: '', results: null, status: 'idle', truncated: false };

/** One search at a time over everything the account can read. */
export function createSearchSync({ send, awaitLive, clock = systemClock }: SearchSyncOptions) {
  const store = createStore(NO_SEARCH);
  /** The search whose answer is awaited. */
  let awaited: { readonly query: string } | null = null;
  let stopTimer: Cancel = () => {};

  function end(state: Partial<SearchState>): void {
    awaited = null;
    stopTimer();
    patch(store, state);
  }

  const actions = {
    async search(text: string): Promise<void> {
      const query = text.trim();
      if (query.length < MIN_SEARCH_QUERY_LEN) {
        end({ ...NO_SEARCH, query });
        return;
      }
      stopTimer();
      const search = { query };
      awaited = search;
      patch(store, { query, status: 'searching' });
      const live = await awaitLive(SEARCH_LIVE_WAIT_MS);
      if (awaited !== search) return;
      if (!live) {
        end({ status: 'unreachable' });
        return;
      }
      stopTimer = clock.setTimer(SEARCH_TIMEOUT_MS, () => end({ status: 'unreachable' }));
      send({ type: 'message-search-req', query });
    },
    clearSearch: () => end(NO_SEARCH),
  };

  // Results stay on screen while their messages are edited or deleted.
  function drop(isGone: (hit: SearchHit) => boolean): void {
    const { results } = store.get();
    if (results?.some(isGone)) patch(store, { results: results.filter((hit) => !isGone(hit)) });
  }
  const onDeleted = ({ messageId }: { readonly messageId: string }) =>
    drop((hit) => hit.messageId === messageId);
  function onEdited({ messageId, body }: Pick<EditedFrame, 'messageId' | 'body'>): void {
    const { results } = store.get();
    if (!results?.some((hit) => hit.messageId === messageId)) return;
    patch(store, { results: results.map((hit) => (hit.messageId === messageId ? { ...hit, body } : hit)) });
  }

  const frames = { ...connectionFrames, ...messageFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      const { status, query } = store.get();
      // Edits and deletions may have been missed; the old results are shown until the new ones come.
      if (status === 'done') {
        awaited = { query };
        send({ type: 'message-search-req', query });
      } else if (status !== 'idle') void actions.search(query);
    },
    'dm-edited': onEdited,
    'group-edited': onEdited,
    'channel-edited': onEdited,
    'dm-deleted': onDeleted,
    'group-deleted': onDeleted,
    'channel-deleted': onDeleted,
    'channel-pruned': ({ channelId, before }) =>
      drop(({ place, ts }) => place.kind === 'channel' && place.id === channelId && ts < before),
    'message-search-result'(frame) {
      if (frame.query !== awaited?.query) return;
      const results = frame.hits.map(({ conv, communityId, ...hit }) => ({
        ...hit,
        place: placeOfRef(conv, communityId),
      }));
      end({ results, truncated: frame.truncated, status: 'done' });
    },
  };

  const api = apiOf(store, actions, store.get);

  return createSynchroniser({
    api,
    frames,
    handlers,
    isMeant: (frame) => !isSecretDmFrame(frame),
    reset: actions.clearSearch,
    dispose: actions.clearSearch,
  });
}

export type SearchSync = ReturnType<typeof createSearchSync>;
