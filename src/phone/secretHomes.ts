// The server of each account with secret chats on this phone. While nobody is signed in, resets are looked up there
// alone: other servers know nothing of them, and must not learn of the account.
import type { SecureStore } from '../platform/storage/secureStore';
import { createStoreCell, UNREADABLE } from '../state/storeCell';
import { DEFAULT_SERVER_URL } from '../vocabulary/config';
import { jsonObject } from '../vocabulary/jsonObject';

/** Stands for the default server, whose address may change. */
const DEFAULT = '';

/** The servers' addresses by account. */
const homesIn = (stored: string | null) => new Map(Object.entries(jsonObject(stored) ?? {}));

export function createSecretHomes(store: SecureStore) {
  const cell = createStoreCell(store, 'rozerivu.secretHomes.v1');
  return {
    note: (userId: string, serverUrl: string): Promise<void> =>
      cell.inTurn(async ({ read, write }) => {
        const stored = await read();
        if (stored === UNREADABLE) return;
        const homes = homesIn(stored);
        const home = serverUrl === DEFAULT_SERVER_URL ? DEFAULT : serverUrl;
        if (homes.get(userId) === home) return;
        await write(JSON.stringify(Object.fromEntries(homes.set(userId, home))));
      }),
    /** Null if the account has not been signed in since this is stored. */
    async of(userId: string): Promise<string | null> {
      const stored = await cell.read();
      const home = stored !== UNREADABLE && homesIn(stored).get(userId);
      return typeof home === 'string' ? home || DEFAULT_SERVER_URL : null;
    },
  };
}
