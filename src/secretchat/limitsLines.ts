// The notices at the top of a secret thread that the person has closed, by account. They stay closed on this phone
// until the account signs out.

import { SECRET_LIMITS_LINE_REMEMBERED } from '../e2e/limits';
import { keepLineDismissal } from '../e2e/roster/vouchedLine';
import type { SecureStore } from '../platform/storage/secureStore';
import { KeptValue } from '../state/keptValue';
import { createStore } from '../state/store';
import { createStoreCell } from '../state/storeCell';
import { jsonObject } from '../vocabulary/jsonObject';

interface ClosedLines {
  /** False until the stored ones have been read; no notice shows before that. */
  readonly isKnown: boolean;
  readonly byAccount: ReadonlyMap<string, readonly string[]>;
}

const NONE: ClosedLines = { isKnown: false, byAccount: new Map() };

function parse(text: string | null): ClosedLines {
  const stored = jsonObject(text);
  const entries = stored && !Array.isArray(stored) ? Object.entries(stored) : [];
  const lists = entries.flatMap(([userId, keys]) =>
    Array.isArray(keys) ? [[userId, keys.filter((key) => typeof key === 'string')] as const] : [],
  );
  return { isKnown: true, byAccount: new Map(lists) };
}

export function createLimitsLines(secure: SecureStore) {
  const store = createStore(NONE);
  const cell = createStoreCell(secure, 'rozerivu.secretLimitsLineDismissed.v2');
  const kept = new KeptValue(store, cell, {
    parse,
    // `fromEntries` treats an id such as "__proto__" like any other key.
    serialize: ({ byAccount }) => JSON.stringify(Object.fromEntries(byAccount)),
  });
  let loading: Promise<void> | null = null;

  return {
    get: store.get,
    subscribe: store.subscribe,
    load(): Promise<void> {
      loading ??= kept.load().then((closed) => {
        // A store that can't be read must not hide the notices.
        store.set({ ...closed, isKnown: true });
      });
      return loading;
    },
    isShown(userId: string, key: string): boolean {
      const { isKnown, byAccount } = store.get();
      return isKnown && !byAccount.get(userId)?.includes(key);
    },
    dismiss(userId: string, key: string): void {
      kept.change((closed) => {
        const others = (closed.byAccount.get(userId) ?? []).filter((stored) =>
          keepLineDismissal(stored, key),
        );
        const all = [...others, key].slice(-SECRET_LIMITS_LINE_REMEMBERED);
        return { ...closed, byAccount: new Map(closed.byAccount).set(userId, all) };
      });
    },
    clear(): void {
      kept.change((closed) => ({ ...closed, byAccount: NONE.byAccount }));
      void cell.delete();
    },
  };
}

export type LimitsLines = ReturnType<typeof createLimitsLines>;
