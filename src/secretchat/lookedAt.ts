// Up to which time the person has looked at messages that this phone can't open. They count as read here and nowhere
// else: their friend must not be told "Seen", so the server goes on counting them.

import type { SecureStore } from '../platform/storage/secureStore';
import { KeptValue } from '../state/keptValue';
import { createStore } from '../state/store';
import { createStoreCell } from '../state/storeCell';
import { jsonObject } from '../vocabulary/jsonObject';
import { withKey } from '../vocabulary/maps';

/** Message times (`ts`), by account and friend. */
type Times = ReadonlyMap<string, number>;

const NONE: Times = new Map();
const keyOf = (userId: string, peerId: string): string => `${userId} ${peerId}`;
const isTime = (entry: readonly [string, unknown]): entry is [string, number] => Number.isFinite(entry[1]);

export function createLookedAt(secure: SecureStore) {
  const store = createStore(NONE);
  const cell = createStoreCell(secure, 'rozerivu.secretLookedAt.v1');
  const kept = new KeptValue<Times>(store, cell, {
    parse: (text) => new Map(Object.entries(jsonObject(text) ?? {}).filter(isTime)),
    serialize: (times) => JSON.stringify(Object.fromEntries(times)),
  });
  return {
    load: () => kept.load(),
    upTo: (userId: string, peerId: string): number => store.get().get(keyOf(userId, peerId)) ?? 0,
    note(userId: string, peerId: string, ts: number): void {
      const key = keyOf(userId, peerId);
      if (ts > (store.get().get(key) ?? 0)) {
        kept.change((times) => withKey(times, key, Math.max(ts, times.get(key) ?? 0)));
      }
    },
    /** Called when this phone gets more keys: messages that it could not open may open now. */
    forget(userId: string): void {
      const own = keyOf(userId, '');
      kept.change((times) => new Map([...times].filter(([key]) => !key.startsWith(own))));
    },
    clear(): void {
      kept.change(() => NONE);
      void cell.delete();
    },
  };
}

export type LookedAt = ReturnType<typeof createLookedAt>;
