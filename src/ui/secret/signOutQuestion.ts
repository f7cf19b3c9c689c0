import type { SecretStatus } from '../../secretchat/frames';
import { type SecretSignOutStake, secretSignOutText } from '../../secretchat/texts/dialogs';
import type { SecretVaultView } from '../../secretchat/vault/types';
import { createStore } from '../../state/store';
import { showAlert } from '../overlays/alert';
import { ask } from './questions';
import type { SecretIdentity, SecretMessages } from './types';
import { secretErrorText } from './useSecretAct';

/** The person has decided, and the phone is being taken off the account. */
export const signingOut = createStore(false);

/** Keys made for an identity that the account neither has nor awaits open nothing. */
const hasIdentity = (vault: SecretVaultView, status: SecretStatus | null): boolean =>
  vault.kind === 'certified' ||
  (vault.kind === 'device' &&
    (!!status?.hasIdentity ||
      vault.pendingReset ||
      !!(vault.pendingSetup || vault.red || vault.displaced || vault.awaitingKey)));

function stakeOf(vault: SecretVaultView | null): SecretSignOutStake {
  if (vault?.kind === 'device' && vault.pendingReset) return 'fresh-start';
  return vault !== null && vault.kind !== 'none' && vault.sole ? 'sole-device' : 'one-device';
}

/** A new account gets its keys without a word, so nobody is asked about them before there is something to read. */
const hasChats = ({ state }: SecretIdentity, messages: SecretMessages['state'] | null): boolean =>
  !state.ownSettled || !messages || messages.threads.length > 0 || messages.pending.length > 0;

/**
 * Asks whether the keys of the secret chats stay on this phone, does so, and goes on to sign out. Keys that can't be
 * read are keys too. Whoever leaves the question stays signed in.
 */
export async function signOutWithSecrets(
  secret: SecretIdentity | null,
  messages: SecretMessages['state'] | null,
  onLogout: () => Promise<void>,
): Promise<void> {
  const { vault = null, vaultError = null, status = null } = secret?.state ?? {};
  const hasKeys = vault ? hasIdentity(vault, status) : vaultError !== null;
  if (!secret || !hasKeys || !hasChats(secret, messages)) return onLogout();
  const { title, body, remove, keep } = secretSignOutText(stakeOf(vault));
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
    // The keys would stay against the person's word.
    showAlert(secretErrorText(error));
  } finally {
    signingOut.set(false);
  }
}
