import type { SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { RosterEvent, RosterPin } from '../../e2e/roster/rosterTypes';
import type { SecretStatus, ServerNotice } from '../frames';
import type {
  AddedDevice,
  ListedSecretDevice,
  RecoveryFate,
  SecretAlert,
  SecretNudge,
  SecretVaultView,
} from '../vault/types';

/** The state of a friend's identity. "loading": it has been requested; "refused": the server does not give it. */
export interface SecretContactView {
  readonly state: 'loading' | 'none' | 'refused' | 'changed' | 'tampered' | 'ok';
  readonly pin: RosterPin | null;
  readonly reason?: string;
}

export interface SecretNotice {
  readonly notice: ServerNotice | { readonly kind: 'self-event'; readonly event: RosterEvent };
  readonly at: number;
  /** The notice is about a reset that the person requested on this device. */
  readonly mine?: true;
}

/** A device of this account that shows a code and waits to be let in. */
export interface SecretWaitingDevice {
  readonly fromSession: string;
  readonly sdId: string;
  readonly label: string;
  readonly platform: string;
  readonly expiresAt: number;
}

interface RunFields {
  /** Why the run failed, was refused or was given up. */
  readonly reason?: string;
  readonly expiresAt?: number;
}

/** A run in which this device lets another one into the secret chats. */
export interface ApproverRun extends RunFields {
  readonly role: 'approver';
  readonly phase:
    | 'waiting'
    | 'waiting-session'
    | 'asking'
    | 'sending'
    | 'publishing'
    | 'done'
    | 'declined'
    | 'refused'
    | 'compromised'
    | 'failed';
  readonly ownFingerprint?: readonly string[];
  /** The newcomer as it describes itself. */
  readonly label?: string;
  readonly platform?: string;
  readonly fingerprint?: readonly string[];
  readonly link?: SecretDeviceLink;
  readonly pair?: true;
  readonly pairQr?: string;
  readonly redeemed?: true;
  /** No device answers to the code that was typed. */
  readonly unanswered?: boolean;
  /** Another device took the same code. */
  readonly conflict?: true;
}

/** A run in which this device is let into the secret chats. */
export interface NewcomerRun extends RunFields {
  readonly role: 'newcomer';
  readonly phase: 'showing' | 'answered' | 'listing' | 'approved' | 'failed';
  readonly code?: string;
  readonly qr?: string;
  readonly fingerprint?: readonly string[];
  readonly offered?: true;
  readonly approverFingerprint?: readonly string[];
}

export type SecretRun = ApproverRun | NewcomerRun;

export interface SecretSyncState {
  /** The server offers secret chats. */
  readonly enabled: boolean;
  /** Null until the vault was read. */
  readonly vault: SecretVaultView | null;
  /** The server has accepted this device's claim on this connection. */
  readonly claimed: boolean;
  readonly status: SecretStatus | null;
  /** Newest first. */
  readonly notices: readonly SecretNotice[];
  readonly alerts: readonly SecretAlert[];
  readonly nudge: SecretNudge | null;
  /** Rises whenever alerts or added devices may have changed. */
  readonly alertsRevision: number;
  readonly contacts: ReadonlyMap<string, SecretContactView>;
  readonly run: SecretRun | null;
  /** The vault's last error. */
  readonly vaultError: string | null;
  readonly settingUp: boolean;
  readonly waiting: readonly SecretWaitingDevice[];
  /** Devices that another one let in, about which the person has not been asked on this one. */
  readonly added: readonly AddedDevice[];
  /** The account's own roster is up to date on this connection. */
  readonly ownSettled: boolean;
  /** The server supports rosters of version 2. */
  readonly v2Switch: boolean;
  /** What became of a recovery key whose saving got no response; kept until the person has read it. */
  readonly recoveryFate: RecoveryFate | null;
  /** Devices that the person removed but the server refused to; kept until the person has read it. */
  readonly notRemoved: readonly ListedSecretDevice[];
  /** A fresh start that this device had requested, or made needless, was stopped; true until the person has read it. */
  readonly resetStopped: boolean;
}

export const NO_SECRETS: SecretSyncState = {
  enabled: false,
  vault: null,
  claimed: false,
  status: null,
  notices: [],
  alerts: [],
  nudge: null,
  alertsRevision: 0,
  contacts: new Map(),
  run: null,
  vaultError: null,
  settingUp: false,
  waiting: [],
  added: [],
  ownSettled: false,
  v2Switch: false,
  recoveryFate: null,
  notRemoved: [],
  resetStopped: false,
};

export const isRunLive = (run: SecretRun | null): run is SecretRun =>
  run !== null &&
  (run.role === 'newcomer'
    ? ['showing', 'answered'].includes(run.phase)
    : ['waiting', 'waiting-session', 'asking', 'sending', 'publishing'].includes(run.phase));

export function contactView(pin: RosterPin | null): SecretContactView {
  if (!pin) return { state: 'none', pin };
  return { state: pin.tampered ? 'tampered' : pin.pendingChange ? 'changed' : 'ok', pin };
}

type Certified = Extract<SecretVaultView, { readonly kind: 'certified' }>;
export const certifiedView = (view: SecretVaultView | null): Certified | null =>
  view?.kind === 'certified' ? view : null;

/**
 * The account's identity, if another device has made it and the person has not said that this was them. Messages
 * written before that wait for their answer: whoever made the keys could read them.
 */
export function keysInQuestion(view: SecretVaultView | null): string | null {
  if (!view || view.kind === 'none' || !view.inQuestion) return null;
  return (view.kind === 'certified' ? view.aikPub : view.ownAikPub) ?? null;
}
