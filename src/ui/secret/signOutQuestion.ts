import { secretSignOutText } from '../../secretchat/texts/dialogs';
import { createStore } from '../../state/store';
import { ask } from './questions';
import type { SecretIdentity } from './types';

/** The person has decided, and the phone is being taken off the account. */
export const signingOut = createStore(false);

/**
 * Asks whether the keys of the secret chats stay on this phone, does so, and goes on to sign out. Keys that can't be
 * read are keys too.
 */
export async function signOutWithSecrets(
  secret: SecretIdentity | null,
  onLogout: () => Promise<void>,
): Promise<void> {
  const { vault = null, hostError = null } = secret?.state ?? {};
  const hasKeys = vault ? vault.kind !== 'none' : hostError !== null;
  if (!secret || !hasKeys) return onLogout();
  const sole = vault !== null && vault.kind !== 'none' && vault.sole === true;
  const { title, body, remove, keep } = secretSignOutText('phone', sole);
  const keeps = await ask<boolean>(title, body, [
    { text: remove, style: 'cancel', answer: false },
    { text: keep, answer: true },
  ]);
  if (keeps === null) return;
  signingOut.set(true);
  try {
    await secret.controller.signOut(keeps).catch(() => {});
    await onLogout();
  } finally {
    signingOut.set(false);
  }
}
