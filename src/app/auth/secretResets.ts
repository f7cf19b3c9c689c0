// Accounts that used secret chats here can stop a reset of them while nobody is signed in.

/** Somebody asked the server to start this account's secret chats fresh. */
export interface PendingSecretReset {
  readonly userId: string;
  readonly resetId: string;
  /** When it takes effect. */
  readonly landsAt: number;
}

export type SecretResetAnswer =
  | { readonly kind: 'pending'; readonly resetId: string; readonly landsAt: number }
  /** "unsignable": this device no longer holds the account's identity. */
  | { readonly kind: 'none' | 'unknown' | 'unsignable' };

/** What the secret chats of this device know and can ask of one server. */
export interface SecretResets {
  accounts(): Promise<readonly string[]>;
  check(userId: string): Promise<SecretResetAnswer>;
  /** Whether the server accepted the veto. */
  veto(reset: PendingSecretReset): Promise<boolean>;
}

const phone = () => import('../../phone/secretResets');

/** Comes late: the sign-in form doesn't wait for it. */
export const secretResetsAt = (serverUrl: string): SecretResets => ({
  accounts: async () => (await phone()).phoneSecretResets(serverUrl).accounts(),
  check: async (userId) => (await phone()).phoneSecretResets(serverUrl).check(userId),
  veto: async (reset) => (await phone()).phoneSecretResets(serverUrl).veto(reset),
});
