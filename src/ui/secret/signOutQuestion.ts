import type { SecretStatus } from '../../secretchat/frames';
import { type SecretSignOutStake, secretSignOutText } from '../../secretchat/texts/dialogs';
import type { SecretVaultView } from '../../secretchat/vault/types';
import { createStore } from '../../state/store';
import { showAlert } from '../overlays/alert';
import { ask } from './questions';
import type { SecretIdentity, SecretMessages } from './types';
import { secretErrorText } from './useSecretAct';

/** The person has answered, and the sign-out is in progress. */
export const signingOut = createStore(false);

/** Whether this phone's keys can open anything. They can't if the account has no identity and none is on its way. */
const hasIdentity = (vault: SecretVaultView, status: SecretStatus | null): boolean =>
  vault.kind === 'certified' ||
  (vault.kind === 'device' &&
    (!!status?.hasIdentity ||
      vault.pendingReset ||
      !!(vault.pendingSetup || vault.red || vault.displaced || vault.awaitingKey)));

function stakeOf(vault: SecretVaultView | null, status: SecretStatus | null): SecretSignOutStake {
  // Another device may have stopped the fresh start, which this phone's keys don't tell.
  const isWaiting = !status || status.pendingReset !== undefined;
  if (vault?.kind === 'device' && vault.pendingReset && isWaiting) return 'fresh-start';
  if (vault === null || vault.kind === 'none' || !vault.sole) return 'one-device';
  return vault.kind === 'certified' && vault.recoveryKey ? 'sole-device-with-key' : 'sole-device';
}

/**
 * Every account gets keys without being asked, so signing out asks about them only if there are chats, or if that isn't
 * known yet.
 */
const hasChats = ({ state }: SecretIdentity, messages: SecretMessages['state'] | null): boolean =>
  !state.ownSettled || !messages || messages.threads.length > 0 || messages.pending.length > 0;

/**
 * Asks whether the keys of the secret chats stay on this phone, then signs out. Keys that can't be read are asked
 * about, too. Dismissing the question cancels the sign-out.
 */
export async function signOutWithSecrets(
  secret: SecretIdentity | null,
  messages: SecretMessages['state'] | null,
  onLogout: () => Promise<void>,
): Promise<void> {
  const { vault = null, vaultError = null, status = null } = secret?.state ?? {};
  const hasKeys = vault ? hasIdentity(vault, status) : vaultError !== null;
  if (!secret || !hasKeys || !hasChats(secret, messages)) return onLogout();
  const { title, body, remove, keep } = secretSignOutText(stakeOf(vault, status));
  const keeps = await ask<boolean | null>(title, body, [
    { text: 'Cancel', style: 'cancel', answer: null },
    { text: remove, style: 'destructive', answer: false },
    { text: keep, answer: true },
  ]);
  if (keeps === null) return;
  signingOut.set(true);
  try {
    if (await secret.controller.signOut(keeps)) await onLogout();
  } catch (error) {
    // The person stays signed in: keys that they wanted to have removed would stay on the phone.
    showAlert(secretErrorText(error));
  } finally {
    signingOut.set(false);
  }
}
