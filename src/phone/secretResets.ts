// Watches over the secret chats of accounts that have used them on this phone, while nobody is signed in.
import { mobileSecretHttpPost } from '../account/secretHttp';
import { secureStore } from '../platform/secureStore';
import { checkPendingReset, vetoReset } from '../secretchat/sync/resets';
import { vaultOn } from '../secretchat/vault/deviceVault';

export function phoneSecretResets(serverUrl: string) {
  const { vault, accounts } = vaultOn(secureStore);
  const context = { vault, httpPost: mobileSecretHttpPost(serverUrl) };
  return {
    accounts,
    check: (userId: string) => checkPendingReset(context, userId),
    veto: (reset: { readonly userId: string; readonly resetId: string; readonly landsAt: number }) =>
      vetoReset(context, reset.userId, reset.resetId, reset.landsAt),
  };
}
