// The only places where this device's keys touch a message: it signs what the pins bear out, and opens content keys.
import { b64u, fromB64, wipe } from '../../e2e/bytes';
import { openHkWrap } from '../../e2e/devices/hiddenKeys';
import { heldHk, heldHkIds, holds } from '../../e2e/devices/keychain';
import { orNull } from '../../e2e/errors';
import { decodeHeaderB64, ENVELOPE_V2_VERSION, type SecretHeader } from '../../e2e/message/header';
import {
  signMessage as makeSignature,
  openMessageKey as openDeviceWrap,
} from '../../e2e/message/messageKeys';
import type { WrapRequest } from '../../e2e/message/openMessage';
import { everHkIds, pinUsable } from '../../e2e/roster/pin';
import type { RosterPin } from '../../e2e/roster/rosterTypes';
import { pinFor } from './contactPins';
import type { VaultCore } from './core';
import { awaitingListed, certified, disowned, keysOf, oldKeychains, type SecretVaultRecord } from './record';
import type { HkContext, MessageContext } from './types';

export async function messageContext(
  core: VaultCore,
  userId: string,
  contactId: string,
): Promise<MessageContext | null> {
  const record = await core.load(userId);
  if (!record) return null;
  const shows = certified(record) || awaitingListed(record) || record.ownPin?.tampered;
  return {
    sdId: keysOf(record).sdId,
    own: (shows && record.ownPin) || null,
    peer: await pinFor(core, userId, contactId),
  };
}

/**
 * Whether this device may write in the account's name. After another device has changed the identity, the person must
 * confirm that first.
 */
function maySign(
  record: SecretVaultRecord | null,
): record is SecretVaultRecord & { readonly ownPin: RosterPin } {
  if (!record?.ownPin || disowned(record)) return false;
  return certified(record) || (awaitingListed(record) && !!record.awaitingKey.ok && !record.awaitingKey.no);
}

/** Whether the header names the same identities, rosters and devices as the two pins. */
function fitsPins({ from, to, version, audience }: SecretHeader, own: RosterPin, peer: RosterPin): boolean {
  if (from.aikPub !== own.aikPub || from.epoch !== own.epoch) return false;
  if (to.aikPub !== peer.aikPub || to.epoch !== peer.epoch) return false;
  const bothV2 = !!own.v2 && !!peer.v2;
  if ((version === ENVELOPE_V2_VERSION) !== bothV2) return false;
  if (bothV2 && (from.head !== own.rosterHash || to.head !== peer.rosterHash)) return false;
  const owns = new Set(own.devices.map((device) => device.sdId));
  const theirs = new Set(peer.devices.map((device) => device.sdId));
  for (const dropped of peer.side?.dropped ?? []) theirs.delete(dropped);
  return audience.every((sdId) => owns.has(sdId) || theirs.has(sdId));
}

export async function signMessage(
  core: VaultCore,
  userId: string,
  headerText: string,
  ctHashText: string,
): Promise<string | null> {
  const record = await core.load(userId);
  if (!maySign(record)) return null;
  const read = orNull(() => ({ ...decodeHeaderB64(headerText), ctHash: fromB64(ctHashText, 32, 'ctHash') }));
  if (!read) return null;
  const { from, to } = read.header;
  const { sdId, edSk } = keysOf(record);
  if (from.userId !== userId || from.sdId !== sdId || to.userId === userId) return null;
  const peer = await pinFor(core, userId, to.userId);
  if (!pinUsable(peer) || !fitsPins(read.header, record.ownPin, peer)) return null;
  return makeSignature({ edSk, headerBytes: read.bytes, ctHash: read.ctHash });
}

function asText(key: Uint8Array | null): string | null {
  const text = key && b64u(key);
  wipe(key);
  return text;
}

export async function openMessageKey(
  core: VaultCore,
  userId: string,
  { wrap, fromUserId, uuid, editSeq }: WrapRequest,
): Promise<string | null> {
  const record = await core.load(userId);
  if (!record) return null;
  const { sdId, xSk, xPub } = keysOf(record);
  return asText(openDeviceWrap(wrap, fromUserId, uuid, editSeq, sdId, xSk, xPub));
}

// Hidden keys.

export async function hkContext(core: VaultCore, userId: string): Promise<HkContext | null> {
  const record = await core.load(userId);
  if (!certified(record)) return null;
  const { hk, ownPin } = record;
  const old = oldKeychains(record).flatMap(heldHkIds);
  if (!hk && old.length === 0) return null;
  return { held: hk ? heldHkIds(hk) : [], old, listed: [...everHkIds(ownPin)] };
}

export async function openMessageHkKey(
  core: VaultCore,
  userId: string,
  { hkId, wrap, fromUserId, uuid, editSeq }: WrapRequest & { readonly hkId: string },
): Promise<string | null> {
  const record = await core.load(userId);
  if (!certified(record)) return null;
  const keychain = [record.hk, ...oldKeychains(record)].find((one) => one && holds(one, hkId));
  const hkSk = keychain && heldHk(keychain, hkId);
  if (!hkSk) return null;
  const key = openHkWrap(wrap, fromUserId, uuid, editSeq, userId, hkSk);
  wipe(hkSk);
  return asText(key);
}
