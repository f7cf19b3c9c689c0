// The person's preferences, kept across restarts and sign-outs.
import type { SecureStore } from '../platform/storage/secureStore';
import { KeptValue } from '../state/keptValue';
import { createStore, type Readable } from '../state/store';
import { createStoreCell } from '../state/storeCell';
import { type AppPrefs, DEFAULT_PREFS, parsePrefs } from '../vocabulary/prefs';

export interface Prefs extends Readable<AppPrefs> {
  set<K extends keyof AppPrefs>(name: K, value: AppPrefs[K]): void;
  /** Reads the stored preferences and applies them. */
  load(): Promise<AppPrefs>;
  /** The preferences as stored now, for push messages, which are handled without a screen. */
  stored(): Promise<AppPrefs>;
}

export function createPrefs(secureStore: SecureStore): Prefs {
  const store = createStore(DEFAULT_PREFS);
  const kept = new KeptValue(store, createStoreCell(secureStore, 'rozerivu.prefs.v1'), {
    parse: parsePrefs,
    serialize: JSON.stringify,
  });
  return {
    get: store.get,
    subscribe: store.subscribe,
    set: (name, value) => kept.change((prefs) => ({ ...prefs, [name]: value })),
    load: () => kept.load(),
    stored: () => kept.peek(),
  };
}
