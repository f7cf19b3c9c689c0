// Accounts that used secret chats here can stop a reset of them while nobody is signed in.
import { relativeRemaining } from '../../vocabulary/dates/timeLabels';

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

/** No account has secret chats on this device yet. */
export const secretResetsAt = (_serverUrl: string): SecretResets => ({
  accounts: async () => [],
  check: async () => ({ kind: 'none' }),
  veto: async () => false,
});

export const SECRET_RESET_UNCHECKED =
  'Couldn’t check whether someone asked to start your secret chats fresh. Trying again later.';

export const secretPendingResetBanner = (landsAt: number, now: number) => ({
  message: `Someone asked to start your secret chats fresh. ${relativeRemaining('Takes effect', landsAt, now, true)}. If that wasn’t you, stop it, then change your password.`,
  cancel: 'Stop this reset',
  cancelling: 'Stopping…',
  cancelled: 'Cancelled. Change your password if you didn’t ask for it.',
  failed: 'Couldn’t stop it from here. Try again, or stop it from another of your devices.',
});
