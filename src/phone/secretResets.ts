// Watches over the secret chats of accounts that have used them on this phone, while nobody is signed in.
import { mobileSecretHttpPost } from '../account/secretHttp';
import { secureStore } from '../platform/storage/secureStore';
import { checkPendingReset, vetoReset } from '../secretchat/sync/resets';
import { vaultOn } from '../secretchat/vault/deviceVault';
import { createSecretHomes } from './secretHomes';

/** Asks each account's own server, and `serverUrl` about accounts whose server isn't known. */
export function phoneSecretResets(serverUrl: string, store = secureStore) {
  const { vault, accounts } = vaultOn(store);
  const homes = createSecretHomes(store);
  const contextOf = async (userId: string) => ({
    vault,
    httpPost: mobileSecretHttpPost((await homes.of(userId)) ?? serverUrl),
  });
  return {
    accounts,
    check: async (userId: string) => checkPendingReset(await contextOf(userId), userId),
    veto: async (reset: { readonly userId: string; readonly resetId: string; readonly landsAt: number }) =>
      vetoReset(await contextOf(reset.userId), reset.userId, reset.resetId, reset.landsAt),
  };
}
