import { type DBSchema, type IDBPDatabase, openDB } from 'idb';
import { closedWhenFrozen, lastingDatabase } from './indexedDb';
import { notePending } from './pendingWork';

export interface SecureStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  delete(key: string): Promise<void>;
}

// A browser has no hardware-backed store. Values lie in IndexedDB, sealed under a key that script can use but never read.
// The browser writes that key to the disk as it is, though: whoever searches its files finds no value, but whoever copies
// them can open all. Nor does sealing guard against script that runs in this page.

interface Schema extends DBSchema {
  keys: { key: string; value: CryptoKey };
  values: { key: string; value: { iv: Uint8Array<ArrayBuffer>; sealed: ArrayBuffer } };
}

const SEALING_KEY = 'sealing';

async function open(name: string): Promise<{ db: IDBPDatabase<Schema>; key: CryptoKey }> {
  const db = await openDB<Schema>(name, 1, {
    upgrade(fresh) {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('values');
    },
  });
  closedWhenFrozen(db);
  const known = await db.get('keys', SEALING_KEY);
  if (known) return { db, key: known };
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ]);
  // Another tab may have been first: one transaction decides whose key stays.
  const change = db.transaction('keys', 'readwrite');
  const kept = await change.store.get(SEALING_KEY);
  if (!kept) await change.store.put(made, SEALING_KEY);
  await change.done;
  return { db, key: kept ?? made };
}

export function createSecureStore(name = 'rozerivu-secure'): SecureStore {
  const withDatabase = lastingDatabase(() => open(name));

  const told = <T>(what: string, work: Promise<T>): Promise<T> =>
    notePending(
      work.catch((cause) => {
        throw new Error(`SecureStore could not ${what}`, { cause });
      }),
    );

  // Sealing takes a moment, so without a queue an older value could land after a newer one. Reads wait for earlier
  // writes, but not for one another.
  let written: Promise<unknown> = Promise.resolve();
  const inTurn = (what: string, work: () => Promise<void>): Promise<void> => {
    const result = told(what, written.then(work));
    written = result.catch(() => {});
    return result;
  };

  // A value is bound to its name: moved to another one, it does not open.
  const sealing = (key: string, iv: Uint8Array<ArrayBuffer>) => ({
    name: 'AES-GCM',
    iv,
    additionalData: new TextEncoder().encode(key),
  });

  return {
    get: (key) =>
      told(
        `read "${key}"`,
        written.then(() =>
          withDatabase(async ({ db, key: secret }) => {
            const value = await db.get('values', key);
            if (!value) return null;
            const plain = await crypto.subtle.decrypt(sealing(key, value.iv), secret, value.sealed);
            return new TextDecoder('utf-8', { ignoreBOM: true }).decode(plain);
          }),
        ),
      ),
    set: (key, text) =>
      inTurn(`write "${key}"`, () =>
        withDatabase(async ({ db, key: secret }) => {
          const iv = crypto.getRandomValues(new Uint8Array(12));
          const sealed = await crypto.subtle.encrypt(
            sealing(key, iv),
            secret,
            new TextEncoder().encode(text),
          );
          await db.put('values', { iv, sealed }, key);
        }),
      ),
    delete: (key) => inTurn(`delete "${key}"`, () => withDatabase(({ db }) => db.delete('values', key))),
  };
}

/** Keeps values only as long as the page lives. */
export function createMemoryStore(): SecureStore {
  const values = new Map<string, string>();
  return {
    get: async (key) => values.get(key) ?? null,
    set: async (key, text) => {
      values.set(key, text);
    },
    delete: async (key) => {
      values.delete(key);
    },
  };
}

// On plain http from another machine the browser offers no key to seal with. Then nothing is written to disk,
// and the person signs in again after a reload.
const canSeal = typeof indexedDB !== 'undefined' && Boolean(globalThis.crypto?.subtle);

/** Whether what is stored outlives this page. Keys of which there is no other copy must not be made without that. */
export const secureStoreLasts = canSeal;

/**
 * Asks the browser to keep what is stored also when the disk fills up; it may refuse, or ask the person. Without that, Chrome
 * may delete all of it, keys too, as soon as less than 2 GB or a tenth of the disk is free, whoever has filled it.
 */
export function askToLast(): void {
  void globalThis.navigator?.storage?.persist?.().catch(() => {});
}

export const secureStore: SecureStore = canSeal ? createSecureStore() : createMemoryStore();
