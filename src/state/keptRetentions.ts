import type { SecureStore } from '../platform/storage/secureStore';
import { knownMediaRetentionPick, type RetentionPick } from '../vocabulary/files/retention';
import { jsonObject } from '../vocabulary/jsonObject';
import { KeptValue } from './keptValue';
import { createStore } from './store';
import { createStoreCell } from './storeCell';

type Retentions = ReadonlyMap<string, RetentionPick>;

function parse(stored: string | null): Retentions {
  const entries = Object.entries(jsonObject(stored) ?? {});
  return new Map(
    entries.flatMap(([id, value]) => {
      const pick = knownMediaRetentionPick(value);
      return pick ? [[id, pick] as const] : [];
    }),
  );
}

/** How long the server is to keep media, by the id of the person or item that this was chosen for. */
export const keepRetentions = (secureStore: SecureStore, key: string): KeptValue<Retentions> =>
  new KeptValue(createStore<Retentions>(new Map()), createStoreCell(secureStore, key), {
    parse,
    serialize: (value) => JSON.stringify(Object.fromEntries(value)),
  });
