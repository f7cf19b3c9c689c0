// What the vault stores of one account, and what can be read from it. Records are never changed in place. Secrets are
// base64url texts of 32 bytes; a field that is not set is left out of the stored JSON.
import { b64u, fromB64, wipe } from '../../e2e/bytes';
import type { Keychain } from '../../e2e/devices/keychain';
import { orNull } from '../../e2e/errors';
import {
  aikPubOf,
  generateSecretDeviceKeys,
  type SecretDeviceKeys,
  secretDeviceKeysFrom,
} from '../../e2e/keys';
import type { SecretPlatform } from '../../e2e/labels';
import type { AnchorBlock } from '../../e2e/roster/anchor';
import { isIdentity } from '../../e2e/roster/pin';
import type { CarriedPin, RosterDevice, RosterPin, SignedRoster } from '../../e2e/roster/rosterTypes';
import { openSignedRoster } from '../../e2e/roster/rosterV1';
import type {
  ForwardingWord,
  ListedSecretDevice,
  LostReset,
  RecoveryFate,
  RestoreFrame,
  RosterPublication,
  SecretAlert,
} from './types';

/** The two secrets of a device: they give its id and its public keys. */
export interface DeviceSecrets {
  readonly xSk: string;
  readonly edSk: string;
}

/** A hidden key made for a roster that is not known to have landed. */
export interface PendingHk {
  /** The epoch of the roster that introduces the key. */
  readonly epoch: number;
  readonly hkPub: string;
  readonly sk: string;
  readonly aikPub: string;
  readonly anchor?: AnchorBlock;
  /** Only for a restore, which is sent again as it was: its frame, and the hash of the roster that it follows. */
  readonly frame?: RestoreFrame;
  readonly prevHash?: string;
}

/** A successor that this device signed for a head. It signs no other one for that head until this one is refused. */
export interface SignedSuccessor {
  readonly aikPub: string;
  readonly prevHash: string;
  /** Identifies the change by its result: see `nextKey`. */
  readonly key: string;
  readonly frame: RosterPublication;
  /** When it was signed. */
  readonly at?: number;
  readonly refused?: boolean;
}

/** What belongs to one identity besides its key. It is put aside with the key, and comes back with it. */
export interface IdentityKeeping {
  readonly seeds?: Readonly<Record<string, CarriedPin>>;
  readonly ownCarried?: CarriedPin;
  readonly hk?: Keychain;
  readonly anchor?: AnchorBlock;
  readonly pendingHks?: readonly PendingHk[];
  /** A hidden key that came with the identity, until the own roster shows whether it is the current one. */
  readonly joinHk?: string;
}

/** Keys that this device no longer uses as its own. */
export interface RetiredKeys extends DeviceSecrets, IdentityKeeping {
  readonly at: number;
  readonly aikSk?: string;
  /** The identity was asked for and never seen to land. */
  readonly pending?: boolean;
  /** The reset link that was sent with it. */
  readonly link?: string;
  readonly pin?: RosterPin;
  /** False once the server showed that another identity is the current one. */
  readonly ask?: boolean;
  /** The old identity's pin listed this device when its walk began. */
  readonly listedAtStart?: boolean;
}

export interface PendingRequest extends SignedRoster {
  readonly link?: string;
}

interface AwaitedKey {
  readonly aikPub: string;
  readonly at: number;
  readonly pin: RosterPin;
  /** The person's answer: they made the change (`ok`), or they did not (`no`). */
  readonly ok?: boolean;
  readonly no?: boolean;
}

interface RestoreSeed {
  readonly pin: RosterPin;
  readonly at: number;
  /** Deadline for seeding contacts, set when the restore has landed. */
  readonly until?: number;
  /** By contact: when the message was sent from which the seed was made. */
  readonly seeded?: Readonly<Record<string, number>>;
}

export interface SecretVaultRecord extends DeviceSecrets, IdentityKeeping {
  readonly v: 1;
  readonly userId: string;
  readonly label: string;
  readonly platform: SecretPlatform;
  /** Contacts whose pin is stored. */
  readonly pinIds: readonly string[];
  readonly aikSk?: string;
  /** When the identity came from another device; gone once the own roster lists this one. */
  readonly aikReceivedAt?: number;
  readonly ownPin?: RosterPin;
  /** The pin of the identity that this device holds, while the walk follows another one. */
  readonly heldOwnPin?: RosterPin;
  readonly pendingAikSk?: string;
  readonly pendingKind?: 'create' | 'reset' | 'restore';
  readonly pendingRequest?: PendingRequest;
  readonly pendingLost?: LostReset;
  /** A fresh start that this device asked for and that has to wait, until the person knows what became of it. */
  readonly freshStart?: { readonly aikPub: string; readonly landsAt: number };
  readonly signedNext?: readonly SignedSuccessor[];
  readonly retired?: readonly RetiredKeys[];
  /** Own devices that must never be listed again. */
  readonly burnedSdIds?: readonly string[];
  readonly walkFromCertified?: boolean;
  /** The person has yet to answer for devices added after `epoch`, except those in `sdIds`. */
  readonly alertAck?: {
    readonly aikPub: string;
    readonly epoch: number;
    readonly sdIds: readonly string[];
  };
  /** This device is listed under a new identity whose key it does not hold yet. */
  readonly awaitingKey?: AwaitedKey;
  /** Identities that the person said they did not make. */
  readonly keysChangedNo?: readonly string[];
  readonly b2Alerts?: readonly SecretAlert[];
  readonly certifiedAt?: number;
  readonly nudgeDismissed?: boolean;
  /** The last recovery key that the person set out to save, until they have heard what became of it. */
  readonly recoveryInDoubt?: { readonly recPub: string; readonly fate?: RecoveryFate };
  /** Devices that the person took off, until the account no longer lists them. */
  readonly toRemove?: readonly ListedSecretDevice[];
  readonly restoreSeed?: RestoreSeed;
  /** Whether the person allows forwarding out of each chat, by contact. */
  readonly forwardingWords?: readonly (readonly [string, ForwardingWord])[];
}

/**
 * For a device that joins anew: removals of other devices that it had not finished are void. They may concern the very
 * device that lets it in.
 */
export const NO_REMOVALS = { toRemove: undefined, pendingLost: undefined } as const;

type Maybe<T> = T | null | undefined;

// Keys.

export const secretBytes = (secret: string) => fromB64(secret, 32, 'secret');

/** Derived keys are cached: deriving them costs a curve multiplication or two, and every step needs them. */
const DERIVED_MAX = 16;
const deviceKeys = new Map<string, SecretDeviceKeys>();
const identityKeys = new Map<string, string>();

function derivedOnce<T>(known: Map<string, T>, secret: string, derive: () => T): T {
  const before = known.get(secret);
  if (before !== undefined) return before;
  const derived = derive();
  if (known.size >= DERIVED_MAX) known.delete(known.keys().next().value!);
  known.set(secret, derived);
  return derived;
}

export function forgetDerivedKeys(): void {
  for (const { xSk, edSk } of deviceKeys.values()) wipe(xSk, edSk);
  deviceKeys.clear();
  identityKeys.clear();
}

/** Returns cached keys, shared by all callers: never wipe them. */
export const keysOf = ({ xSk, edSk }: DeviceSecrets): SecretDeviceKeys =>
  derivedOnce(deviceKeys, xSk + edSk, () => secretDeviceKeysFrom(secretBytes(xSk), secretBytes(edSk)));

export const sdIdOf = (secrets: DeviceSecrets): string => keysOf(secrets).sdId;

export const aikPub = (aikSk: Maybe<string>): string | null =>
  aikSk
    ? derivedOnce(identityKeys, aikSk, () => {
        const aik = secretBytes(aikSk);
        const pub = b64u(aikPubOf(aik));
        wipe(aik);
        return pub;
      })
    : null;

export function freshDeviceSecrets(): DeviceSecrets {
  const { xSk, edSk } = generateSecretDeviceKeys();
  const secrets = { xSk: b64u(xSk), edSk: b64u(edSk) };
  wipe(xSk, edSk);
  return secrets;
}

export const onlySecrets = ({ xSk, edSk }: DeviceSecrets): DeviceSecrets => ({ xSk, edSk });

// What a record says.

/** The entry that a pin has for the holder of these secrets. */
function entryIn(pin: Maybe<RosterPin>, secrets: DeviceSecrets): RosterDevice | undefined {
  const { sdId, xPub, edPub } = keysOf(secrets);
  const entry = pin?.devices.find((device) => device.sdId === sdId);
  return entry?.xPub === b64u(xPub) && entry.edPub === b64u(edPub) ? entry : undefined;
}

export const listsIn = (pin: Maybe<RosterPin>, secrets: DeviceSecrets): boolean =>
  entryIn(pin, secrets) !== undefined;

export type IdentityHolder = SecretVaultRecord & Required<Pick<SecretVaultRecord, 'aikSk' | 'ownPin'>>;

export const holdsAik = (record: Maybe<SecretVaultRecord>): record is IdentityHolder =>
  !!record?.aikSk &&
  !!record.ownPin &&
  record.ownPin.aikPub === aikPub(record.aikSk) &&
  listsIn(record.ownPin, record);

/** Whether the pin is complete and trusted; a change of identity may still be pending. */
const isWhole = ({ tampered, partial, floor }: RosterPin): boolean => !tampered && !partial && !floor;

/** Whether this device speaks for the account. */
export function certified(record: Maybe<SecretVaultRecord>): record is IdentityHolder {
  if (!record?.aikSk || !record.ownPin || !isWhole(record.ownPin)) return false;
  if (record.ownPin.aikPub !== aikPub(record.aikSk)) return false;
  const entry = entryIn(record.ownPin, record);
  return entry?.label === record.label && entry.platform === record.platform;
}

export type AwaitingRecord = SecretVaultRecord & Required<Pick<SecretVaultRecord, 'awaitingKey' | 'ownPin'>>;

/** Whether another device replaced the identity and kept this one, which has yet to get the new key. */
export const awaitingListed = (record: Maybe<SecretVaultRecord>): record is AwaitingRecord =>
  !!record?.awaitingKey &&
  !!record.ownPin &&
  !record.aikSk &&
  record.ownPin.aikPub === record.awaitingKey.aikPub &&
  isWhole(record.ownPin) &&
  !record.ownPin.pendingChange &&
  listsIn(record.ownPin, record);

/** Whether this device may give up its identity for another one: it no longer trusts it, or awaits it in vain. */
export const mayGiveUp = (record: SecretVaultRecord): boolean =>
  record.aikSk
    ? record.aikReceivedAt === undefined && !!record.ownPin?.tampered
    : !!record.awaitingKey && !awaitingListed(record);

/** Whether this phone ever held or awaited an identity of the account, as far as the record tells. */
export const knewIdentity = (record: SecretVaultRecord): boolean =>
  !!record.aikSk ||
  !!record.ownPin ||
  !!record.heldOwnPin ||
  !!record.ownCarried ||
  record.aikReceivedAt !== undefined ||
  record.pendingKind === 'reset' ||
  record.pendingKind === 'restore' ||
  (record.retired ?? []).some((entry) => !!entry.aikSk && (!entry.pending || !!entry.link));

/** Whether the person said that they did not make the current identity. */
export const disowned = ({ ownPin, keysChangedNo = [] }: SecretVaultRecord): boolean =>
  !!ownPin && keysChangedNo.includes(ownPin.aikPub);

/** Identities that another device made, except those of which the person said that this was them. */
export const strangeAiks = ({ keysChangedNo = [], b2Alerts = [] }: SecretVaultRecord): ReadonlySet<string> =>
  new Set([
    ...keysChangedNo,
    ...b2Alerts.filter(({ kind }) => kind === 'keys-changed').map(({ key }) => key),
  ]);

/**
 * Whether nothing that this device knows speaks for the identity: it is in question, or another one was put aside that
 * didn't vouch for it.
 */
export const isStrange = (record: SecretVaultRecord, identity: string): boolean =>
  strangeAiks(record).has(identity) ||
  !!record.retired?.some(({ aikSk, pending }) => !!aikSk && !pending && aikPub(aikSk) !== identity);

/**
 * The index in `retired` of an identity that may return, as the account left it without its signed link; -1 when there
 * is none.
 */
export function restorable({ aikSk, ownPin, retired = [] }: SecretVaultRecord): number {
  const from = ownPin?.pendingChange?.fromAikPub;
  if (aikSk || !isIdentity(from)) return -1;
  return retired.findLastIndex(
    (entry) => !!entry.aikSk && (!!entry.pin || !!entry.ownCarried) && aikPub(entry.aikSk) === from,
  );
}

const listsAlone = (pin: Maybe<RosterPin>, secrets: DeviceSecrets): boolean =>
  !!pin && !pin.partial && pin.devices.length === 1 && listsIn(pin, secrets);

/** Whether no other device has the account's identity. */
export function soleDevice(record: SecretVaultRecord): boolean {
  const { ownPin, heldOwnPin } = record;
  const mine = aikPub(record.aikSk);
  if (mine && ownPin?.aikPub === mine && !ownPin.partial) return listsAlone(ownPin, record);
  if (mine && heldOwnPin?.aikPub === mine) return listsAlone(heldOwnPin, record);
  const displaced = record.retired?.[restorable(record)];
  return !!displaced && listsAlone(displaced.pin, displaced);
}

// Retired keys.

const RETIRED_MAX = 8;
const BURNED_MAX = 64;

/** Appends the item, and keeps the newest `max`. */
export const appended = <T>(list: readonly T[] | undefined, item: T, max: number): readonly T[] =>
  [...(list ?? []), item].slice(-max);

/** Appends the ids that are not in the list yet, and keeps the newest `max`. */
export const joined = (
  list: readonly string[] | undefined,
  more: readonly string[],
  max: number,
): readonly string[] => [...new Set([...(list ?? []), ...more])].slice(-max);

export function retire(
  record: SecretVaultRecord,
  entry: Omit<RetiredKeys, 'at'>,
  now: number,
): SecretVaultRecord {
  const all: readonly RetiredKeys[] = [...(record.retired ?? []), { ...entry, at: now }];
  const bare = all.filter(({ aikSk }) => !aikSk).slice(-RETIRED_MAX);
  const keyed = all.filter(({ aikSk }) => !!aikSk).slice(-RETIRED_MAX);
  return { ...record, retired: [...bare, ...keyed] };
}

const NOTHING_PENDING = {
  pendingAikSk: undefined,
  pendingKind: undefined,
  pendingRequest: undefined,
} as const;

export const withoutPending = (record: SecretVaultRecord): SecretVaultRecord => ({
  ...record,
  ...NOTHING_PENDING,
});

export function retirePending(record: SecretVaultRecord, now: number): SecretVaultRecord {
  const { pendingAikSk, pendingRequest } = record;
  if (!pendingAikSk) return record;
  const entry = {
    ...onlySecrets(record),
    aikSk: pendingAikSk,
    pending: true,
    ...(pendingRequest?.link && { link: pendingRequest.link }),
  };
  return withoutPending(retire(record, entry, now));
}

/** Whether the first roster of the requested identity lists the device. Always false for a roster of version 2. */
export const requestLists = ({ pendingRequest, userId }: SecretVaultRecord, sdId: string): boolean =>
  !!pendingRequest &&
  !!orNull(() =>
    openSignedRoster(pendingRequest, userId).roster.devices.some((device) => device.sdId === sdId),
  );

/** A retired entry without the identity that went with it. */
export const bareKeys = ({ xSk, edSk, at }: RetiredKeys): RetiredKeys => ({ xSk, edSk, at });

function bared(record: SecretVaultRecord, which: (entry: RetiredKeys) => boolean): SecretVaultRecord {
  if (!record.retired?.some(which)) return record;
  return { ...record, retired: record.retired.map((entry) => (which(entry) ? bareKeys(entry) : entry)) };
}

/**
 * Once this device is listed again, earlier identities have nothing to return to. It keeps their hidden keys, as no other
 * device may be able to read what was written before.
 */
export function dropRetiredAiks(record: SecretVaultRecord): SecretVaultRecord {
  const rest = (entry: RetiredKeys) => ({ ...bareKeys(entry), ...(entry.hk && { hk: entry.hk }) });
  return { ...record, retired: record.retired?.map((entry) => (entry.pending ? entry : rest(entry))) };
}

/**
 * The hidden keys of identities that this device had put aside. It reads with them, and hands them on to nobody: it
 * doesn't know who made the present identity.
 */
export const oldKeychains = ({ retired = [] }: SecretVaultRecord): readonly Keychain[] =>
  retired.flatMap(({ hk }) => (hk ? [hk] : []));

export function stripBurned(record: SecretVaultRecord): SecretVaultRecord {
  const burned = new Set(record.burnedSdIds);
  return bared(record, (entry) => burned.has(sdIdOf(entry)));
}

export const barePending = (record: SecretVaultRecord): SecretVaultRecord =>
  bared(record, (entry) => !!entry.aikSk && !!entry.pending);

export const burn = ({ burnedSdIds }: SecretVaultRecord, sdIds: readonly string[]): readonly string[] =>
  joined(burnedSdIds, sdIds, BURNED_MAX);

const DISOWNED_MAX = 16;

export const disownedAfter = (
  { keysChangedNo }: SecretVaultRecord,
  aikPubs: readonly string[],
): readonly string[] => joined(keysChangedNo, aikPubs, DISOWNED_MAX);
