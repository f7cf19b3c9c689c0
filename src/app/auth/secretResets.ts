// A pending reset of an account's secret chats can be stopped on a device that has used them, even while nobody is
// signed in.
import type { PendingResetCheck } from '../../secretchat/sync/resets';

/** Somebody asked the server to start this account's secret chats afresh. */
export interface PendingSecretReset {
  readonly userId: string;
  readonly resetId: string;
  /** When the reset takes effect. */
  readonly landsAt: number;
}

/** The accounts with secret chats on this device, and requests about their resets to one server. */
export interface SecretResets {
  accounts(): Promise<readonly string[]>;
  check(userId: string): Promise<PendingResetCheck>;
  /** Whether the server accepted the veto. */
  veto(reset: PendingSecretReset): Promise<boolean>;
}

const phone = () => import('../../phone/secretResets');

/** Loads its code when first called, so that the sign-in form doesn't wait for it. */
export const secretResetsAt = (serverUrl: string): SecretResets => ({
  accounts: async () => (await phone()).phoneSecretResets(serverUrl).accounts(),
  check: async (userId) => (await phone()).phoneSecretResets(serverUrl).check(userId),
  veto: async (reset) => (await phone()).phoneSecretResets(serverUrl).veto(reset),
});
