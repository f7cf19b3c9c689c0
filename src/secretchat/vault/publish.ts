// Signs the next roster of the account. This device never signs two different successors of one head: what it signed
// is kept, and sent again as it was, until the chain has moved on or the server has refused it.
import { type Bytes, b64u, decodeB64, wipe } from '../../e2e/bytes';
import { generateHk, hkFromSecret, type KeySealContents, sealKeySeal } from '../../e2e/devices/hiddenKeys';
import { emptyKeychain, type Keychain, makeOwnBundle } from '../../e2e/devices/keychain';
import { sealRecoveryBlob } from '../../e2e/devices/recovery';
import { SECRET_HK_ACKS_MAX } from '../../e2e/limits';
import { type AnchorBlock, walkLinks } from '../../e2e/roster/anchor';
import { pinHkListing } from '../../e2e/roster/pin';
import type {
  HkListing,
  RecoveryEntry,
  RosterDevice,
  RosterPin,
  SecretRosterV2,
  SignedRoster,
} from '../../e2e/roster/rosterTypes';
import { rosterHash } from '../../e2e/roster/rosterV1';
import { hkIdOf, sameRecovery, signRosterV2, VIA } from '../../e2e/roster/rosterV2';
import { addAlert } from './alerts';
import type { VaultCore } from './core';
import { withPendingHk } from './pendingHks';
import {
  appended,
  certified,
  disowned,
  type IdentityHolder,
  type SecretVaultRecord,
  type SignedSuccessor,
  sdIdOf,
  secretBytes,
} from './record';
import type { PublishedKeys, RosterPublication } from './types';

const SIGNED_MAX = 8;

/** Identifies a change by its result: the devices, whatever their order and labels, and the recovery key. */
export const nextKey = (devices: readonly RosterDevice[], recPub: string | null): string =>
  JSON.stringify([devices.map((device) => device.sdId).sort(), recPub]);

export const readNextKey = (key: string): readonly [sdIds: readonly string[], recPub: string | null] =>
  JSON.parse(key);

const isOn = ({ aikPub, prevHash }: SignedSuccessor, pin: RosterPin): boolean =>
  aikPub === pin.aikPub && prevHash === pin.rosterHash;

/** The successor that was signed on the pinned head, if any. */
export const successorOn = ({ signedNext }: SecretVaultRecord, pin: RosterPin): SignedSuccessor | undefined =>
  signedNext?.find((entry) => isOn(entry, pin));

/** The frame of the very same change, "wait" while another one may still land, or null. */
export function signedOn(
  record: SecretVaultRecord,
  pin: RosterPin,
  key: string,
): { readonly frame: RosterPublication } | 'wait' | null {
  const entry = successorOn(record, pin);
  if (!entry) return null;
  if (entry.key === key) return { frame: entry.frame };
  return entry.refused ? null : 'wait';
}

export async function keepSigned(
  core: VaultCore,
  userId: string,
  pin: RosterPin,
  key: string,
  frame: RosterPublication,
): Promise<void> {
  const record = await core.load(userId);
  if (!record) return;
  const others = record.signedNext?.filter((entry) => !isOn(entry, pin));
  const entry = { aikPub: pin.aikPub, prevHash: pin.rosterHash, key, frame, at: core.now() };
  await core.save({ ...record, signedNext: appended(others, entry, SIGNED_MAX) });
}

/**
 * Marks the change signed on the current head as refused: it is never sent again by itself, and blocks no other change.
 */
export function withRefused(record: SecretVaultRecord): SecretVaultRecord {
  const { ownPin, signedNext } = record;
  if (!ownPin || ownPin.partial) return record;
  const isSigned = (entry: SignedSuccessor) => !entry.refused && isOn(entry, ownPin);
  if (!signedNext?.some(isSigned)) return record;
  const marked = signedNext.map((entry) => (isSigned(entry) ? { ...entry, refused: true } : entry));
  return { ...record, signedNext: marked };
}

/** The server refused the change that was signed on the current head. */
export async function publishRefused(core: VaultCore, userId: string): Promise<void> {
  const record = await core.load(userId);
  const next = record && withRefused(record);
  if (next && next !== record) await core.save(next);
}

export const hashOf = ({ roster }: SignedRoster): string => rosterHash(decodeB64(roster)!);

// Handing keys on.

/** The older hidden keys, sealed to the new one of this roster. */
export function bundleOf(
  { userId, hk }: SecretRosterV2,
  keychain: Keychain | undefined,
  { order, complete }: HkListing,
  makerSdId: string,
): { readonly hkBundle?: string } {
  const { hkPub } = hk!;
  const listing = { order: [...order, hkIdOf(hkPub)], complete };
  const hkBundle = makeOwnBundle(keychain ?? emptyKeychain(), userId, makerSdId, hkPub, listing);
  return hkBundle ? { hkBundle } : {};
}

export const sealsFor = (
  { userId, aikPub, epoch, hk }: SecretRosterV2,
  devices: readonly RosterDevice[],
  contents: KeySealContents,
): PublishedKeys['seals'] =>
  devices.map(({ sdId, xPub }) => {
    const bind = { userId, aikPub, epoch, hkId: hkIdOf(hk!.hkPub), sdId };
    return { sdId, seal: sealKeySeal(bind, xPub, contents) };
  });

/** The retained keys that this device has opened, so that the server can drop them. */
export function openedRetained(
  core: VaultCore,
  userId: string,
): { readonly openedRetained?: readonly string[] } {
  const opened = core.lastOpenedRetained.get(userId)?.slice(0, SECRET_HK_ACKS_MAX);
  return opened?.length ? { openedRetained: opened } : {};
}

/** The anchor, when it belongs to the recovery key and leads to the identity. */
const soundAnchor = (
  anchor: AnchorBlock | undefined,
  recovery: RecoveryEntry | null,
  { userId, aikPub }: RosterPin,
): AnchorBlock | null =>
  anchor &&
  anchor.recPub === recovery?.recPub &&
  walkLinks(userId, anchor.anchorAikPub, anchor.links) === aikPub
    ? anchor
    : null;

// The next roster.

export interface RosterChange {
  /** All devices of the new roster. */
  readonly devices: readonly RosterDevice[];
  /** Makes a new hidden key. */
  readonly rotate: boolean;
  /** Null removes the recovery key; absent keeps it. */
  readonly recovery?: RecoveryEntry | null;
  readonly anchor?: AnchorBlock;
  /** The roster is upgraded from version 1, so there is no older hidden key to hand on. */
  readonly upgrade?: boolean;
  /** False when this device leaves: it must not keep the new hidden key. */
  readonly keepHk?: boolean;
}

function currentHk({ hk, ownPin }: IdentityHolder) {
  const listed = ownPin.v2?.hk;
  return hk?.current && listed && hk.current.hkId === hkIdOf(listed.hkPub)
    ? secretBytes(hk.current.sk)
    : null;
}

/** The next roster, with what has to be handed on so that everybody on it can follow. */
interface Plan {
  readonly roster: SecretRosterV2;
  /** The hidden key that the other devices need: a new one, or the current one together with an anchor. */
  readonly secret: Bytes | null;
  readonly rotates: boolean;
  readonly anchor: AnchorBlock | null;
  /** The recovery key can't be kept, as this device lacks its anchor. */
  readonly dropsRecovery: boolean;
}

function planNext(record: IdentityHolder, change: RosterChange, asked: RecoveryEntry | null): Plan | null {
  const { userId, ownPin } = record;
  const { aikPub, rosterHash: prevHash, v2 } = ownPin;
  const { devices } = change;
  const epoch = ownPin.epoch + 1;
  const before = v2?.recovery ?? null;
  const base = { userId, aikPub, epoch, prevHash, linkedStart: false, restoredStart: false, devices };
  if (devices.length === 0) {
    // The recovery key stays on the roster, so that the account can be restored later.
    const roster = { ...base, hk: null, recovery: asked };
    return { roster, secret: null, rotates: false, anchor: null, dropsRecovery: false };
  }
  const anchor = soundAnchor(change.anchor ?? record.anchor, asked, ownPin);
  const recovery = anchor && asked;
  const isAdded = !before && !!recovery;
  const rotates = change.rotate || (!!before && !sameRecovery(before, recovery));
  const secret = rotates ? generateHk() : isAdded ? currentHk(record) : null;
  const hk = rotates ? { hkPub: hkFromSecret(secret!).hkPub, hkEpoch: epoch } : v2?.hk;
  if (!hk || (isAdded && !secret)) return null;
  const roster = { ...base, hk, recovery };
  return { roster, secret, rotates, anchor, dropsRecovery: !!before && !!asked && !recovery };
}

function signNext(
  core: VaultCore,
  record: IdentityHolder,
  { roster, secret, rotates, anchor }: Plan,
  isUpgrade: boolean,
): RosterPublication {
  const { userId, epoch, devices } = roster;
  const aikSk = secretBytes(record.aikSk);
  try {
    const signed = signRosterV2(roster, aikSk);
    if (!secret) return signed;
    const mine = sdIdOf(record);
    const others = devices.filter((device) => device.sdId !== mine);
    const blob = anchor && { userId, ...anchor, aikSk, hkSk: secret, epoch, rosterHash: hashOf(signed) };
    return {
      ...signed,
      keys: {
        seals: sealsFor(roster, others, { hkSk: secret, ...(anchor && { anchor }) }),
        ...(rotates &&
          !isUpgrade && {
            ...bundleOf(roster, record.hk, pinHkListing(record.ownPin), mine),
            ...openedRetained(core, userId),
          }),
      },
      ...(blob && { blob: sealRecoveryBlob(blob) }),
    };
  } finally {
    wipe(aikSk);
  }
}

export async function publishV2(
  core: VaultCore,
  record: IdentityHolder,
  change: RosterChange,
): Promise<RosterPublication | null> {
  const { userId, ownPin, b2Alerts, pendingHks } = record;
  const asked = change.recovery === undefined ? (ownPin.v2?.recovery ?? null) : change.recovery;
  const key = nextKey(change.devices, asked?.recPub ?? null);
  const held = signedOn(record, ownPin, key);
  if (disowned(record) || held === 'wait') return null;
  if (held) return held.frame;
  const plan = planNext(record, change, asked);
  if (!plan) return null;
  const { roster, secret, anchor, dropsRecovery } = plan;
  try {
    const frame = signNext(core, record, plan, !!change.upgrade);
    const { aikPub, rosterHash: prevHash } = ownPin;
    const pendingHk = secret &&
      change.keepHk !== false && {
        epoch: roster.epoch,
        hkPub: roster.hk!.hkPub,
        sk: b64u(secret),
        aikPub,
        ...(anchor && { anchor }),
      };
    if (dropsRecovery || pendingHk) {
      await core.save({
        ...record,
        ...(dropsRecovery && { b2Alerts: addAlert(b2Alerts, 'recovery-dropped', prevHash, core.now()) }),
        ...(pendingHk && { pendingHks: withPendingHk(pendingHks, pendingHk) }),
      });
    }
    await keepSigned(core, userId, ownPin, key, frame);
    return frame;
  } finally {
    wipe(secret);
  }
}

export async function upgradeV2(core: VaultCore, userId: string): Promise<RosterPublication | null> {
  const record = await core.load(userId);
  if (!certified(record) || record.ownPin.v2) return null;
  const devices = record.ownPin.devices.map((device) => ({ ...device, via: VIA.legacy }));
  return publishV2(core, record, { devices, rotate: true, upgrade: true });
}
