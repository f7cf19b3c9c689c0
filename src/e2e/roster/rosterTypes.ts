// Records of device rosters, of the pins that hold trust in them, and of the pages that move a pin. Keys, ids
// and hashes are base64url texts. Nothing is ever changed in place; an absent field is left out, never null.
import type { SecretPlatform } from '../labels';

// Rosters.

export interface RosterDevice {
  /** Names the device: the start of the hash of `edPub`. */
  readonly sdId: string;
  /** X25519: messages and seals are encrypted to it. */
  readonly xPub: string;
  /** Ed25519: the device signs with it. */
  readonly edPub: string;
  readonly label: string;
  readonly platform: SecretPlatform;
  readonly addedAt: number;
  readonly addedEpoch: number;
  /** How the device joined, one of `VIA`; only in rosters of version 2. */
  readonly via?: number;
}

/** The devices of an account at one epoch, as version 1 lists them. */
export interface SecretRoster {
  readonly userId: string;
  /** The account's identity key, which signs its rosters. */
  readonly aikPub: string;
  readonly epoch: number;
  readonly prevHash: string;
  readonly devices: readonly RosterDevice[];
}

export interface HkEntry {
  readonly hkPub: string;
  readonly hkEpoch: number;
}

export interface RecoveryEntry {
  readonly recPub: string;
  readonly recAuthPub: string;
  readonly recAddedAt: number;
  readonly recAddedEpoch: number;
}

export interface SecretRosterV2 extends SecretRoster {
  /** This identity continues the chain of an older one. */
  readonly linkedStart: boolean;
  /** The identity was started by a restore, when the account had no device left. */
  readonly restoredStart: boolean;
  /** The account's hidden key; null exactly when no device is listed. */
  readonly hk: HkEntry | null;
  readonly recovery: RecoveryEntry | null;
}

export interface SignedRoster {
  readonly roster: string;
  readonly sig: string;
}

export interface OpenedRosterV1 {
  readonly version: 1;
  readonly roster: SecretRoster;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly hash: string;
}

export interface OpenedRosterV2 {
  readonly version: 2;
  readonly roster: SecretRosterV2;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly hash: string;
}

export type OpenedRoster = OpenedRosterV1 | OpenedRosterV2;

/** The part of a chain's head that its successor is checked against. */
export interface RosterHead {
  readonly aikPub: string;
  readonly epoch: number;
  readonly hash: string;
  readonly devices: readonly RosterDevice[];
}

export interface RosterHeadV2 {
  readonly roster: SecretRosterV2;
  readonly hash: string;
}

export interface SuccessorChange {
  readonly added: readonly RosterDevice[];
  readonly removed: readonly RosterDevice[];
  readonly hkRotated: boolean;
  readonly recovery: 'none' | 'kept' | 'added' | 'removed' | 'replaced';
}

// Pins.

export interface RemovedDevice extends RosterDevice {
  /** The first epoch that no longer lists the device. */
  readonly removedEpoch: number;
}

/** An identity that the account left, with the last head known of it; epoch 0 and hash "" when none was walked. */
export interface HeldAik {
  readonly aikPub: string;
  readonly epoch: number;
  readonly rosterHash: string;
}

export interface PendingChange {
  /** The identity that the person last accepted. */
  readonly fromAikPub: string;
  /** Every change since was proved by a reset link. */
  readonly linked: boolean;
  readonly wasVerified: boolean;
  readonly at: number;
}

export interface HeldRosterDevice {
  readonly sdId: string;
  readonly edPub: string;
  readonly addedEpoch: number;
  /** 0 when the device continued into the next identity. */
  readonly removedEpoch: number;
}

/** The last roster of an older identity. */
export interface HeldRoster {
  readonly aikPub: string;
  readonly finalEpoch: number;
  readonly finalHash: string;
  /** Devices removed long ago may be missing. */
  readonly truncated: boolean;
  /** The identity was left by a linked start whose kept devices were known. */
  readonly closedByLink: boolean;
  readonly hkIdsTruncated: boolean;
  readonly devices: readonly HeldRosterDevice[];
  /** Newest first. */
  readonly hkIds: readonly string[];
}

export interface ChainLink {
  readonly fromAikPub: string;
  readonly toAikPub: string;
  /** The reset link's signature. */
  readonly link: string;
}

/** A quiet walk across signed reset links towards the account's current identity. */
export interface SideWalk {
  readonly links: readonly ChainLink[];
  /** Index of the link being followed. */
  readonly hop: number;
  readonly held: readonly HeldRoster[];
  /** Ids of pinned devices that the first linked start did not keep. */
  readonly dropped: readonly string[];
  readonly at: number;
  readonly startHkPub?: string;
  readonly passed?: readonly string[];
  readonly needPrev?: number;
  readonly chain?: RosterPin;
  readonly prev?: RosterPin;
  readonly ended?: true;
  readonly restarted?: true;
}

export type TamperReason =
  'bad-chain' | 'fork' | 'rollback' | 'no-chain' | 'no-identity' | 'carried' | 'unreadable' | 'split-view';

export interface PinLogEntry {
  readonly epoch: number;
  readonly hkPub: string | null;
  readonly recovery: RecoveryEntry | null;
}

export interface PinV2 {
  /** The first version-2 epoch that the pin walked. */
  readonly since: number;
  readonly hk: HkEntry | null;
  readonly recovery: RecoveryEntry | null;
  /** How the chain started, known once epoch 1 was walked: 0 unlinked, 1 linked, 3 restored. */
  readonly start?: 0 | 1 | 3;
  /** One entry for each epoch that changed the hidden key or the recovery entry, oldest first. */
  readonly log: readonly PinLogEntry[];
}

/** This device's trust record of one account's chain; the stored JSON has exactly these keys. */
export interface RosterPin {
  readonly v: 1;
  readonly userId: string;
  readonly aikPub: string;
  /** 0 before any roster was walked. */
  readonly epoch: number;
  readonly rosterHash: string;
  readonly devices: readonly RosterDevice[];
  /** Newest last. */
  readonly removed: readonly RemovedDevice[];
  /** Newest last. */
  readonly heldAiks: readonly HeldAik[];
  readonly verified: boolean;
  readonly pinnedAt: number;
  /** When this device first saw the identity, if it knew an earlier one. */
  readonly seenAt?: number;
  readonly v1Start?: true;
  readonly v2?: PinV2;
  /** Every hidden key that the identity has listed, oldest first. */
  readonly hkIds?: readonly string[];
  /** Roster hash by epoch in decimal. */
  readonly hashes?: Readonly<Record<string, string>>;
  /** Oldest first. */
  readonly heldRosters?: readonly HeldRoster[];
  /** The pin was given all earlier identities that vouched for one another up to the pinned one. */
  readonly pastLearned?: true;
  readonly side?: SideWalk;
  /** A head known from another device; the walk must pass exactly through it. */
  readonly floor?: { readonly epoch: number; readonly rosterHash: string };
  /** More pages are needed to reach the current head. */
  readonly partial?: true;
  readonly pendingChange?: PendingChange;
  /** The first proof of misbehaviour. */
  readonly tampered?: { readonly reason: TamperReason; readonly at: number };
  /** The identity signed two rosters for one epoch. */
  readonly forked?: true;
  readonly splitView?: true;
  /** A completed side walk led here, and the person has not verified the identity yet. */
  readonly vouched?: { readonly fromAikPub: string; readonly at: number };
}

/** A pin as it travels to a new device of the account. */
export interface CarriedPin {
  readonly userId: string;
  readonly aikPub: string;
  readonly epoch: number;
  readonly rosterHash: string;
  readonly verified: boolean;
  readonly tampered: boolean;
  readonly forked?: true;
  readonly pendingChange?: Omit<PendingChange, 'at'>;
  readonly heldAiks: readonly string[];
  readonly heldRosters?: readonly HeldRoster[];
}

export interface HkListing {
  readonly order: readonly string[];
  readonly complete: boolean;
}

// Pages.

/** What to ask the server for next: without `aikPub` the current chain from its start. */
export interface RosterAsk {
  readonly aikPub?: string;
  readonly sinceEpoch?: number;
}

/** The head of the account's current identity, as the server names it. */
export interface CurrentHead {
  readonly aikPub: string;
  readonly epoch: number;
  readonly hash: string;
}

export interface RosterPage {
  readonly userId: string;
  /** Of one chain, oldest first. */
  readonly entries: readonly SignedRoster[];
  /** Reset links from the requested identity to the current one. */
  readonly links?: readonly ChainLink[];
  /** Absent when the account has no identity. */
  readonly current?: CurrentHead;
  readonly more: boolean;
  /** Whose chain the entries are, when not the current identity's. */
  readonly chainAikPub?: string;
  readonly link?: { readonly fromAikPub: string; readonly sig: string };
  readonly inbound?: ChainLink;
}

export type RosterEvent =
  | { readonly kind: 'first'; readonly aikPub: string }
  | { readonly kind: 'no-identity' }
  | { readonly kind: 'tampered'; readonly reason: TamperReason }
  | { readonly kind: 'added' | 'removed'; readonly device: RosterDevice; readonly epoch: number }
  | {
      readonly kind: 'recovery';
      readonly change: 'added' | 'replaced' | 'removed';
      readonly epoch: number;
    }
  | {
      readonly kind: 'reset';
      readonly fromAikPub: string;
      readonly linked: boolean;
      /** A side walk reached the identity, so the person is not asked. */
      readonly quiet?: true;
    };

export interface PageResult {
  readonly pin: RosterPin | null;
  readonly events: readonly RosterEvent[];
  readonly needMore: boolean;
  /** The next request. When absent while `needMore`, ask for the pinned identity from the pin's epoch. */
  readonly ask?: RosterAsk;
}
