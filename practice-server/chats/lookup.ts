import { MAX_SEARCH_QUERY_LEN, MIN_SEARCH_QUERY_LEN } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { text } from '../fields';
import { locateRef, type Place, placesOf } from './threadFrames';
import { find, type StoredMessage } from './threads';

const MAX_HITS = 100;

const hit = (place: Place, { id, fromUserId, fromKind, body, ts, communityId }: StoredMessage) => ({
  conv: place.ref,
  ...(communityId ? { communityId } : {}),
  messageId: id,
  fromId: fromUserId,
  ...(fromKind ? { fromKind } : {}),
  body,
  ts,
});

/** Finding messages, and reading long ones whole. */
export const lookup: Concern = {
  features: { longMessages: true, search: true },
  frames: {
    'message-search-req'(from, frame, hub) {
      const query = text(frame, 'query');
      const wanted = query.trim().toLowerCase();
      const fits = wanted.length >= MIN_SEARCH_QUERY_LEN && wanted.length <= MAX_SEARCH_QUERY_LEN;
      const hits = (fits ? placesOf(from.account, hub) : [])
        .flatMap((place) =>
          place.thread.messages
            .filter((m) => m.body.toLowerCase().includes(wanted))
            .map((message) => hit(place, message)),
        )
        .sort((a, b) => b.ts - a.ts);
      const truncated = hits.length > MAX_HITS;
      from.send({ type: 'message-search-result', query, hits: hits.slice(0, MAX_HITS), truncated });
    },
    'message-full-req'(from, frame, hub) {
      const messageId = text(frame, 'messageId');
      const place = locateRef(from.account, text(frame, 'ref'), hub);
      const message = place && find(place.thread, messageId);
      if (!message) return from.send({ type: 'message-full-unavailable', messageId, reason: 'unavailable' });
      const { editedAt, body } = message;
      from.send({ type: 'message-full', messageId, ...(editedAt ? { editedAt } : {}), body });
    },
  },
};
