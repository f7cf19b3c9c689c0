// The vault as everybody outside of it knows it. It answers with public values, signatures, sealed frames and
// short verdicts, never with a private key. A refusal or a declined question is null unless told otherwise.
import type { SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { RecoveryBlobFailure } from '../../e2e/devices/recovery';
import type { RingRequest, RingResult } from '../../e2e/devices/ring';
import type { SecretPlatform } from '../../e2e/labels';
import type { HeadAlert } from '../../e2e/message/headAudit';
import type { RepinRefusal } from '../../e2e/roster/repin';
import type {
  PageResult,
  RosterAsk,
  RosterEvent,
  RosterPage,
  RosterPin,
  SignedRoster,
} from '../../e2e/roster/rosterTypes';
import type { SecureStore } from '../../platform/secureStore';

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
      /** Empty when this device's record could not be read. */
      readonly own: readonly string[];
      readonly via: ApprovalWay;
    } & SecretDeviceInfo)
  | {
      readonly kind: 'join';
      readonly approver: readonly string[];
      /** This device gives up keys that it stopped trusting. */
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
  | { readonly kind: 'leave'; readonly lastDevice: boolean }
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
      /** The only device of the account. */
      readonly sole?: true;
      /** The person said that they did not make the current identity. */
      readonly disowned?: true;
      readonly v2?: true;
      readonly headHkId?: string;
      /** The account has one. */
      readonly recoveryKey?: true;
      /** The account has a recovery key whose anchor never reached this device: ask for the key seals. */
      readonly lacksAnchor?: true;
    }
  | {
      readonly kind: 'device';
      readonly sdId: string;
      readonly pendingReset: boolean;
      /** The account's first identity was asked for and has not been seen to land. */
      readonly pendingSetup?: true;
      readonly fingerprint: readonly string[];
      /** It holds the identity, but what the server shows of the account does not add up. */
      readonly red?: true;
      /** Another identity took the account over; this device keeps the old one in case it returns. */
      readonly displaced?: true;
      readonly awaitingKey?: 'asked' | 'answered';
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
  /** The old identity's word for the new one. */
  readonly link?: string;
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

export interface LostReset extends SecretResetRequest {
  readonly link: string;
  readonly keys: PublishedKeys;
  readonly keptSdIds: readonly string[];
  readonly revokeSdIds: readonly string[];
  /** The own head that the reset replaces; not sent. */
  readonly prevHash: string;
  /** Not sent. */
  readonly aikPub: string;
}

export interface RestoreFrame extends SecretResetRequest {
  readonly keys: PublishedKeys;
  readonly blob: string;
  readonly revokeSdIds: readonly string[];
  /** Not sent. */
  readonly rosterHash: string;
  readonly recAuthSig: string;
}

// Results.

export interface OwnPageResult {
  readonly events: readonly RosterEvent[];
  readonly needMore: boolean;
  /** This page took the device off its identity. */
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

/** Whom a message is between, as this device holds them. */
export interface MessageContext {
  readonly sdId: string;
  readonly own: RosterPin | null;
  readonly peer: RosterPin | null;
}

export interface HkContext {
  readonly held: readonly string[];
  /** Every hidden key that the account ever listed. */
  readonly listed: readonly string[];
}

export interface MessageKeyRequest {
  readonly wrap: string;
  readonly fromUserId: string;
  readonly uuid: string;
  readonly editSeq: number;
}

export type RingStep = { readonly begin: true } | { readonly answer: unknown };

export interface RingOutcome extends Omit<RingResult, 'ring'> {
  /** More keys are held than before. */
  readonly grew: boolean;
  /** False asks for the key seals. */
  readonly holdsHead: boolean;
}

export type RingAnswer<Done> = { readonly ask: RingRequest } | { readonly done: Done | null };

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

/** What became of a recovery key whose publication got no answer. */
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

export interface LinkingHost {
  /** At once. */
  endRun(): void;
  approveBegin(userId: string, how: ApprovalStart): Promise<ApprovalBegun>;
  approveExpectSession(session: string): Promise<'none' | 'ok' | 'compromised'>;
  approveHello(from: string, data: string): Promise<HelloVerdict>;
  approveConsent(): Promise<{ readonly toSession: string; readonly key: string } | null>;
  approveFinish(from: string, data: string): Promise<RosterPublication | null>;
  approveRetry(userId: string): Promise<'listed' | RosterPublication | null>;
  joinBegin(
    userId: string,
    label: string,
    platform: SecretPlatform,
  ): Promise<{
    readonly code: string;
    readonly qr: string;
    readonly sdId: string;
    readonly fingerprint: readonly string[];
  }>;
  /** Only where the vault draws the code itself, in a window that nobody else can look into. */
  joinShow?(
    userId: string,
    label: string,
    platform: SecretPlatform,
  ): Promise<{ readonly sdId: string; readonly fingerprint: readonly string[] }>;
  joinOffer(
    from: string,
    data: string,
  ): Promise<{ readonly hello: string; readonly approverFingerprint: readonly string[] } | null>;
  joinFromLink(
    userId: string,
    link: SecretDeviceLink,
    label: string,
    platform: SecretPlatform,
  ): Promise<{ readonly hello: string; readonly toSdId: string; readonly fingerprint: readonly string[] }>;
  joinFromPair(
    userId: string,
    text: string,
    label: string,
    platform: SecretPlatform,
  ): Promise<{
    readonly ticket: string;
    readonly hello: string;
    readonly toSdId: string;
    readonly fingerprint: readonly string[];
  } | null>;
  joinKey(from: string, data: string): Promise<{ readonly confirm: string; readonly aikPub: string } | null>;
}

/** Everything else. The vault does one thing after another; what happens at once says so. */
export interface IdentityHost {
  state(userId: string): Promise<SecretVaultView>;
  /** Proves to the server that this session speaks for the device. */
  claim(userId: string, sessionId: string, nonce: string): Promise<SecretClaim | null>;
  createIdentity(
    userId: string,
    sessionId: string,
    nonce: string,
    label: string,
    platform: SecretPlatform,
    options?: { readonly silent?: boolean },
  ): Promise<IdentityPublication | null>;
  /** The server refused the identity that this device asked for. */
  discardPending(userId: string): Promise<void>;
  applyOwnPage(userId: string, page: RosterPage): Promise<OwnPageResult>;
  /** From where to ask for the own chain; null asks for all of it. */
  ownHead(userId: string): Promise<ChainHead | null>;
  unansweredAdded(userId: string): Promise<readonly AddedDevice[]>;
  ackAdded(userId: string, sdId: string): Promise<void>;

  /** At once. */
  pin(userId: string, contactId: string): Promise<RosterPin | null>;
  contactHead(
    userId: string,
    contactId: string,
  ): Promise<{ readonly aikPub: string; readonly epoch?: number } | null>;
  applyContactPage(userId: string, contactId: string, page: RosterPage): Promise<PageResult>;
  acceptChange(userId: string, contactId: string): Promise<RosterPin | null>;
  setVerified(userId: string, contactId: string, verified: boolean): Promise<RosterPin | null>;
  safetyQr(userId: string, contactId: string): Promise<string | null>;
  verifyByScan(userId: string, contactId: string, scanned: string): Promise<ScanVerdict>;
  reverifyContact(userId: string, contactId: string, page: RosterPage): Promise<ReverifyStep>;

  removeDevice(userId: string, sdId: string): Promise<RosterPublication | null>;
  lostOrStolen(
    userId: string,
    sessionId: string,
    nonce: string,
    sdIds: readonly string[],
  ): Promise<LostReset | null>;
  heldLost(userId: string): Promise<readonly string[]>;
  /** The devices that the person took off, and the account still lists as far as this one knows. */
  removalsLeft(userId: string): Promise<readonly ListedSecretDevice[]>;
  /** The person knows that they stay. */
  giveUpRemovals(userId: string): Promise<void>;
  /** "local" when there is nothing to publish. */
  removeSelf(userId: string): Promise<RosterPublication | 'local' | null>;
  /**
   * A signed change that never landed and may still be sent, or a removal that is still to be done; what may not be
   * sent is marked as refused.
   */
  heldNext(userId: string): Promise<RosterPublication | null>;
  upgradeV2(userId: string): Promise<RosterPublication | null>;
  /** The server refused the change that was signed on the current head. */
  publishRefused(userId: string): Promise<void>;

  recoveryBegin(userId: string): Promise<{ readonly code: string; readonly qr: string } | null>;
  recoverySave(userId: string): Promise<RosterPublication | null>;
  recoverySaved(userId: string): Promise<boolean>;
  /** At once. */
  recoveryEnd(userId: string): void;
  /**
   * After a fresh sync of the own roster: what became of the recovery key that was last to be saved. Makes sure that
   * a key which was not saved never is. Null when none is in doubt.
   */
  recoveryFate(userId: string): Promise<RecoveryFate | null>;
  /** The person has heard of it. */
  recoveryFateRead(userId: string): Promise<void>;
  recoveryRemove(userId: string): Promise<RosterPublication | null>;

  restoreBegin(
    userId: string,
    input: { readonly code: string } | { readonly qr: string },
    label: string,
    platform: SecretPlatform,
  ): Promise<RestoreBeginResult>;
  restoreBlob(userId: string, blob: unknown, updatedAt: unknown): Promise<RestoreBlobResult>;
  restorePage(userId: string, page: RosterPage): Promise<RestorePageResult>;
  restoreRingStep(userId: string, step: RingStep): Promise<RingAnswer<{ readonly held: number }>>;
  restorePublish(
    userId: string,
    sessionId: string,
    nonce: string,
    options?: { readonly oldClaims?: readonly string[] },
  ): Promise<RestoreFrame | null>;
  restoreRefused(userId: string, reason: string): Promise<void>;
  restoreSeedContext(userId: string): Promise<{ readonly pin: RosterPin; readonly until: number } | null>;
  seedContact(
    userId: string,
    contactId: string,
    message: { readonly header: string; readonly ctHash: string; readonly sig: string },
  ): Promise<boolean>;
  seedEnd(userId: string): Promise<void>;
  /** At once. */
  restoreEnd(userId: string): void;

  /** Throws "displaced" when this device keeps an older identity that may return. */
  resetIdentity(
    userId: string,
    sessionId: string,
    nonce: string,
    label: string,
    platform: SecretPlatform,
  ): Promise<SecretResetRequest | null>;
  vetoSig(userId: string, resetId: string): Promise<string | null>;
  resetCheckSig(
    userId: string,
    at: number,
  ): Promise<{ readonly aikPub: string; readonly sig: string } | null>;

  signMessage(userId: string, header: string, ctHash: string): Promise<string | null>;
  openMessageKey(userId: string, request: MessageKeyRequest): Promise<string | null>;
  messageContext(userId: string, contactId: string): Promise<MessageContext | null>;
  hkContext(userId: string): Promise<HkContext | null>;
  openMessageHkKey(
    userId: string,
    request: MessageKeyRequest & { readonly hkId: string },
  ): Promise<string | null>;

  openKeySeals(
    userId: string,
    seals: unknown,
  ): Promise<{ readonly added: number; readonly holdsHead: boolean }>;
  resealFor(userId: string, sdId: string): Promise<SealForDevice | null>;
  /** Without `aikPub` the answer is about the latest change. */
  answerKeysChanged(userId: string, yes: boolean, aikPub?: string): Promise<void>;
  ringStep(userId: string, step: RingStep): Promise<RingAnswer<RingOutcome>>;

  b2Alerts(userId: string): Promise<readonly SecretAlert[]>;
  ackB2Alert(userId: string, kind: SecretAlertKind, key: string): Promise<void>;
  noteHeadAlert(userId: string, kind: HeadAlert, key: string): Promise<void>;
  /** The contact's pin, when the message proves that their server shows different lists. */
  noteSplitView(
    userId: string,
    contactId: string,
    message: { readonly header: string; readonly ct: string; readonly sig: string },
  ): Promise<RosterPin | null>;
  nudge(userId: string): Promise<{ readonly kind: SecretNudge } | null>;
  dismissNudge(userId: string, kind: SecretNudge): Promise<void>;

  /** Asks first, unless the person has just agreed to leave. */
  wipe(userId: string): Promise<void>;
}

export interface SecretHost extends IdentityHost, LinkingHost {}
