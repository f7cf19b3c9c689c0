// Looks after the secret chats of accounts that used them on this phone, while nobody is signed in.
import { mobileSecretHttpPost } from '../account/secretHttp';
import { checkPendingReset, vetoReset } from '../secretchat/sync/resets';
import { mobileSecretHost, secretAccounts } from '../secretchat/vault/phoneHost';

export function phoneSecretResets(serverUrl: string) {
  const context = { host: mobileSecretHost, httpPost: mobileSecretHttpPost(serverUrl) };
  return {
    accounts: secretAccounts,
    check: (userId: string) => checkPendingReset(context, userId),
    veto: (reset: { readonly userId: string; readonly resetId: string; readonly landsAt: number }) =>
      vetoReset(context, reset.userId, reset.resetId, reset.landsAt),
  };
}
