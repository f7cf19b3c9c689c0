// What the vault answers, asks and makes.
import type { KeychainRequest, KeychainResult } from '../../e2e/devices/keychain';
import type { SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { RecoveryBlobFailure } from '../../e2e/devices/recovery';
import type { SecretPlatform } from '../../e2e/labels';
import type { HeadAlert } from '../../e2e/message/headAudit';
import type { RepinRefusal } from '../../e2e/roster/repin';
import type { RosterAsk, RosterEvent, RosterPin, SignedRoster } from '../../e2e/roster/rosterTypes';
import type { SecureStore } from '../../platform/storage/secureStore';

export type SecretVaultStore = SecureStore;

/** This device as it names itself in a roster. */
export interface SecretDeviceInfo {
  readonly label: string;
  readonly platform: SecretPlatform;
}

export interface ListedSecretDevice extends SecretDeviceInfo {
  readonly sdId: string;
}

// What the vault asks the person.

export type SecretConfirmRequest =
  | { readonly kind: 'create' }
  | ({
      readonly kind: 'approve';
      readonly fingerprint: readonly string[];
      /** This device's fingerprint; empty when its record could not be read. */
      readonly own: readonly string[];
      readonly via: ApprovalWay;
    } & SecretDeviceInfo)
  | {
      readonly kind: 'join';
      readonly approver: readonly string[];
      /** This device gives up keys that it stopped trusting, or that the account has gone on without. */
      readonly takeover?: true;
    }
  | ({ readonly kind: 'remove' } & SecretDeviceInfo)
  | {
      readonly kind: 'lost';
      readonly kept: readonly SecretDeviceInfo[];
      readonly lost: readonly SecretDeviceInfo[];
    }
  | { readonly kind: 'recovery-save'; readonly replace: boolean }
  | { readonly kind: 'recovery-remove' }
  | ({
      readonly kind: 'restore';
      readonly others: readonly SecretDeviceInfo[];
      readonly stale: boolean;
      /** Labels of other devices that were not used since the recovery key was last updated. */
      readonly oldClaims: readonly string[];
    } & SecretDeviceInfo)
  | { readonly kind: 'reset'; readonly certified: boolean }
  | { readonly kind: 'leave'; readonly lastDevice: boolean; readonly recoveryKey?: boolean }
  | { readonly kind: 'wipe'; readonly sole: boolean }
  | {
      readonly kind: 'verify';
      readonly contactId: string;
      readonly safety: readonly string[];
      readonly scanned?: true;
    }
  | {
      readonly kind: 'accept';
      readonly contactId: string;
      readonly safety: readonly string[];
      /** Whether the old identity vouched for the new one. */
      readonly linked?: boolean;
    }
  | { readonly kind: 'repin'; readonly contactId: string; readonly safety: readonly string[] };

/** For a restore a plain yes removes the other devices. */
export type SecretConfirmAnswer = boolean | null | { readonly removeOthers: boolean };
export type SecretConfirm = (request: SecretConfirmRequest) => Promise<SecretConfirmAnswer>;

// What the vault shows of this device.

export type SecretVaultView =
  | { readonly kind: 'none' }
  | {
      readonly kind: 'certified';
      readonly sdId: string;
      readonly aikPub: string;
      readonly epoch: number;
      readonly fingerprint: readonly string[];
      readonly devices: readonly ListedSecretDevice[];
      /** This is the account's only device. */
      readonly sole?: true;
      /** The person said that they did not make the current identity. */
      readonly disowned?: true;
      /** Another device made the current identity, and the person has yet to say whether that was them. */
      readonly inQuestion?: true;
      readonly v2?: true;
      readonly headHkId?: string;
      readonly recoveryKey?: true;
      /** The account has a recovery key whose anchor never reached this device: ask for the key seals. */
      readonly lacksAnchor?: true;
      /** When the fresh start takes effect that this device waits for, or has waited for in vain. */
      readonly freshStartAt?: number;
    }
  | {
      readonly kind: 'device';
      readonly sdId: string;
      readonly pendingReset: boolean;
      readonly freshStartAt?: number;
      /** The account's first identity was asked for and has not been seen to land. */
      readonly pendingSetup?: true;
      readonly fingerprint: readonly string[];
      /** This device holds the identity, but what the server shows of the account does not add up. */
      readonly red?: true;
      /** Another identity took the account over; this device keeps the old one in case it returns. */
      readonly displaced?: true;
      readonly awaitingKey?: 'asked' | 'answered';
      /** The person has yet to say whether it was them who made the awaited identity. */
      readonly inQuestion?: true;
      readonly ownAikPub?: string;
      readonly ownEpoch?: number;
      readonly sole?: true;
    };

export type SecretAlertKind =
  'keys-changed' | 'recovery-dropped' | 'failed-seal' | 'publisher-bundle' | 'evicted' | HeadAlert;

/** Kind and key together name an alert. */
export interface SecretAlert {
  readonly kind: SecretAlertKind;
  readonly key: string;
  readonly at: number;
}

export type SecretNudge = 'single' | 'dropped';

// What the vault makes for the server.

export interface SecretClaim {
  readonly sdId: string;
  readonly sig: string;
}

export interface IdentityPublication extends SignedRoster {
  readonly claimSig: string;
}

export interface SecretResetRequest extends IdentityPublication {
  /** The old identity's signed link to the new one. */
  readonly link?: string;
}

export interface NewIdentity extends SecretResetRequest {
  /** Not sent to the server. */
  readonly aikPub: string;
}

export interface SealForDevice {
  readonly sdId: string;
  readonly seal: string;
}

export interface PublishedKeys {
  readonly seals: readonly SealForDevice[];
  readonly hkBundle?: string;
  readonly openedRetained?: readonly string[];
}

/** The next roster of the account; in version 1 a signed roster alone. */
export interface RosterPublication extends SignedRoster {
  readonly keys?: PublishedKeys;
  readonly blob?: string;
}

export interface LostReset extends NewIdentity {
  readonly link: string;
  readonly keys: PublishedKeys;
  readonly keptSdIds: readonly string[];
  readonly revokeSdIds: readonly string[];
  /** The own head that the reset replaces; not sent. */
  readonly prevHash: string;
}

export interface RestoreFrame extends SecretResetRequest {
  readonly keys: PublishedKeys;
  readonly blob: string;
  readonly revokeSdIds: readonly string[];
  /** Not sent to the server. */
  readonly rosterHash: string;
  readonly recAuthSig: string;
}

// Results.

export interface OwnPageResult {
  readonly events: readonly RosterEvent[];
  readonly needMore: boolean;
  /** With this page, the device lost its place in the account. */
  readonly decertified: boolean;
  readonly state: SecretVaultView;
  readonly ask?: RosterAsk;
  /** The walk began on a certified device. */
  readonly wasCertified: boolean;
}

export interface AddedDevice extends ListedSecretDevice {
  readonly addedAt: number;
}

export interface ChainHead {
  readonly aikPub: string;
  readonly epoch: number;
}

export interface ScanVerdict {
  readonly result: 'verified' | 'declined' | 'mismatch';
  readonly pin: RosterPin | null;
}

/** Why a contact is not trusted again. */
export type RepinOutcome = RepinRefusal | 'declined';

export interface ReverifyStep extends Partial<ChainHead> {
  readonly pin: RosterPin | null;
  readonly needMore: boolean;
  readonly refused?: RepinOutcome;
}

/** The two accounts of a chat, as this device has them pinned. */
export interface MessageContext {
  readonly sdId: string;
  readonly own: RosterPin | null;
  readonly peer: RosterPin | null;
}

export interface HkContext {
  readonly held: readonly string[];
  /** Those that this device keeps to itself. */
  readonly old: readonly string[];
  /** Ids of all hidden keys that the account ever listed. */
  readonly listed: readonly string[];
}

/**
 * An author's choice whether messages may be forwarded out of a chat. `at` is the server's time of the message that
 * says so.
 */
export interface ForwardingWord {
  readonly at: number;
  /** The author's time, which the author signed. */
  readonly sentAt: number;
  readonly allow: boolean;
}

export type KeychainStep = { readonly begin: true } | { readonly answer: unknown };

export interface KeychainOutcome extends Omit<KeychainResult, 'keychain'> {
  /** This device holds more hidden keys than before. */
  readonly grew: boolean;
  /** False when this device lacks the current hidden key; then request the key seals. */
  readonly holdsHead: boolean;
}

export type KeychainAnswer<Done> = { readonly ask: KeychainRequest } | { readonly done: Done | null };

export type RestoreBeginResult =
  { readonly ok: true } | { readonly ok: false; readonly reason: 'state' | 'chars' | 'length' | 'checksum' };

export type RestoreBlobResult =
  | { readonly ok: true; readonly ask: RosterAsk }
  | { readonly ok: false; readonly reason: 'state' | 'none' | RecoveryBlobFailure };

export type RestoreVerdict =
  | { readonly kind: 'out-of-date' | 'rollback' | 'replaced' }
  | {
      readonly kind: 'ok';
      /** The account's hidden key is newer than the blob's. */
      readonly stale: boolean;
      /** The account lists no device any more. */
      readonly empty: boolean;
      readonly others: readonly ListedSecretDevice[];
      readonly blobUpdatedAt?: number;
    };

export type RestorePageResult = { readonly ask: RosterAsk } | { readonly verdict: RestoreVerdict | null };

/** What became of a recovery key whose publication got no response. */
export type RecoveryFate = 'saved' | 'not-saved';

// Linking another device.

export type ApprovalWay = 'scan' | 'code' | 'link' | 'pair';

export type ApprovalStart =
  | { readonly kind: 'code'; readonly code: string }
  | { readonly kind: 'qr'; readonly raw: string }
  | { readonly kind: 'pair'; readonly ticket: string }
  | { readonly kind: 'link' };

export type ApprovalBegun = { readonly ownFingerprint: readonly string[] } & (
  | { readonly offer: string; readonly toSdId?: string }
  | { readonly link: SecretDeviceLink }
  | { readonly pairQr: string }
);

export type HelloVerdict =
  | ({ readonly kind: 'ok'; readonly fingerprint: readonly string[] } & ListedSecretDevice)
  | { readonly kind: 'bad' | 'closed' | 'compromised' }
  | { readonly kind: 'refused'; readonly reason: 'needs-update' | 'known' | 'full' | 'duplicate-key' };
