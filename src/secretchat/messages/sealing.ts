// Seals what the person writes for the devices that may read it now, and says when that can't be done.
import { b64u } from '../../e2e/bytes';
import { type MessageKind, newMessageUuid } from '../../e2e/message/header';
import type { SecretPayload } from '../../e2e/message/payload';
import { sealMessage } from '../../e2e/message/sealMessage';
import { pinSendView, pinUsable } from '../../e2e/roster/pin';
import type { RosterPin } from '../../e2e/roster/rosterTypes';
import { MAX_LONG_TEXT_LEN, MAX_TEXT_LEN } from '../../vocabulary/limits';
import { keysInQuestion } from '../sync/syncState';
import type { ChainHead, SecretVaultView } from '../vault/types';
import type { MessageCore } from './messageCore';
import { headerOf } from './opening';

export type SecretSendBlock =
  | 'not-enabled'
  | 'not-certified'
  /** The person said that they did not make the account's current identity. */
  | 'disowned'
  | 'not-claimed'
  | 'peer-loading'
  | 'no-peer-identity'
  | 'peer-changed'
  | 'peer-tampered';

/** The identity under which this device may sign. */
export function ownSigns(view: SecretVaultView | null): ChainHead | null {
  if (view?.kind === 'certified') return { aikPub: view.aikPub, epoch: view.epoch };
  if (view?.kind !== 'device' || view.awaitingKey !== 'answered') return null;
  const { ownAikPub, ownEpoch } = view;
  return ownAikPub && ownEpoch ? { aikPub: ownAikPub, epoch: ownEpoch } : null;
}

/** Whether the friend has removed all devices. Such a roster is final, so nobody could ever read the message. */
const isEmpty = ({ epoch, devices }: RosterPin): boolean => epoch > 0 && devices.length === 0;

/** Why nothing can be sent to this friend now; null when it can. */
export function sendBlock(core: MessageCore, peerId: string): SecretSendBlock | null {
  const { enabled, vault, claimed, contacts } = core.identity.state;
  if (!core.state.enabled || !enabled) return 'not-enabled';
  if (!ownSigns(vault)) return 'not-certified';
  if (vault?.kind === 'certified' && vault.disowned) return 'disowned';
  if (!claimed) return 'not-claimed';
  const contact = contacts.get(peerId);
  const isUsable = pinUsable(contact?.pin);
  if (contact?.state === 'ok' && isUsable && isEmpty(contact.pin)) return 'no-peer-identity';
  switch (contact?.state) {
    case 'changed':
      return 'peer-changed';
    case 'tampered':
      return 'peer-tampered';
    case 'none':
      return 'no-peer-identity';
    case 'refused':
      // A rate limit says nothing about the friend, whose pin still counts.
      return contact.reason === 'rate-limited' && isUsable ? null : 'no-peer-identity';
    default:
      return isUsable ? null : 'peer-loading';
  }
}

/** The account's own devices and the friend's, except those that the friend's next identity dropped. */
function audienceOf(own: RosterPin, peer: RosterPin) {
  const { dropped } = pinSendView(peer);
  const devices = new Map<string, string>();
  for (const { sdId, xPub } of peer.devices) if (!dropped.has(sdId)) devices.set(sdId, xPub);
  for (const { sdId, xPub } of own.devices) devices.set(sdId, xPub);
  return [...devices].map(([sdId, xPub]) => ({ sdId, xPub }));
}

/** What version 2 adds, as far as both accounts support it: wraps for hidden keys, and the hashes of both rosters. */
function secondVersion(me: string, own: RosterPin, peer: RosterPin) {
  const mine = own.v2?.hk?.hkPub;
  const theirs = pinSendView(peer).hkPub;
  const hkWrapsTo = [
    ...(mine ? [{ userId: me, hkPub: mine }] : []),
    ...(theirs ? [{ userId: peer.userId, hkPub: theirs }] : []),
  ];
  return {
    ...(own.v2 && peer.v2 && { heads: { from: own.rosterHash, to: peer.rosterHash } }),
    ...(hkWrapsTo.length > 0 && { hkWrapsTo }),
  };
}

interface SealRequest {
  readonly kind: MessageKind;
  readonly payload: SecretPayload;
  /** The message that an edit replaces, and the number of the edit. */
  readonly edits?: { readonly uuid: string; readonly editSeq: number };
}

export interface SealedFields {
  readonly header: string;
  readonly ct: string;
  readonly sig: string;
  readonly wraps: readonly { readonly sdId: string; readonly wrap: string }[];
  readonly hkWraps?: readonly { readonly userId: string; readonly hkId: string; readonly wrap: string }[];
}

type SealOutcome =
  | { readonly ok: true; readonly uuid: string; readonly fields: SealedFields }
  | { readonly ok: false; readonly code: 'not-certified' | 'peer-loading' | 'failed' };

/** Attempts to seal a message, as rosters may keep changing while it is sealed for them. */
const SEALINGS_MAX = 4;

export async function seal(core: MessageCore, peerId: string, request: SealRequest): Promise<SealOutcome> {
  for (let sealings = 1; ; sealings++) {
    const outcome = await sealOnce(core, peerId, request);
    if (outcome !== 'unsigned') return outcome;
    if (sealings === SEALINGS_MAX) return { ok: false, code: 'failed' };
  }
}

/** "unsigned": the vault signs only what is sealed for the newest rosters, and newer ones may have come meanwhile. */
async function sealOnce(
  core: MessageCore,
  peerId: string,
  request: SealRequest,
): Promise<SealOutcome | 'unsigned'> {
  const { account, vault } = core;
  if (!account) return { ok: false, code: 'failed' };
  const { userId } = account;
  const context = await vault.messageContext(userId, peerId).catch(() => null);
  if (!context?.own) return { ok: false, code: 'not-certified' };
  const { sdId, own, peer } = context;
  if (!pinUsable(peer)) return { ok: false, code: 'peer-loading' };
  if (isEmpty(peer)) return { ok: false, code: 'failed' };
  const { uuid, editSeq } = request.edits ?? { uuid: newMessageUuid(), editSeq: 0 };
  try {
    const { headerB64, ct, ctHash, wraps, hkWraps } = sealMessage({
      kind: request.kind,
      uuid,
      editSeq,
      sentAt: core.now(),
      from: { userId, sdId, aikPub: own.aikPub, epoch: own.epoch },
      to: { userId: peerId, aikPub: peer.aikPub, epoch: peer.epoch },
      audience: audienceOf(own, peer),
      payload: request.payload,
      ...secondVersion(userId, own, peer),
    });
    const sig = await vault.signMessage(userId, headerB64, b64u(ctHash));
    if (core.account !== account) return { ok: false, code: 'failed' };
    if (!sig) return 'unsigned';
    const fields = { header: headerB64, ct, sig, wraps, ...(hkWraps.length > 0 && { hkWraps }) };
    return { ok: true, uuid, fields };
  } catch {
    return { ok: false, code: 'failed' };
  }
}

/** Whether the friend still has the identity that the message was written to, or one for which it vouched. */
const isSameFriend = ({ aikPub, vouched }: RosterPin, writtenTo: string): boolean =>
  writtenTo === aikPub || writtenTo === vouched?.fromAikPub;

/**
 * Whether a frame that was sealed earlier may go out now; null when it may. "reseal": rosters have changed since.
 * "other-identity": the friend has an unrelated identity now. "wait": that can't be told yet, as while the friend's
 * rosters are loading. "blocked": it can't be sent at all.
 */
export function frameHold(
  core: MessageCore,
  peerId: string,
  headerB64: string,
): 'reseal' | 'other-identity' | 'blocked' | 'wait' | null {
  const header = headerOf(headerB64);
  const { vault } = core.identity.state;
  const asked = keysInQuestion(vault);
  if (header && asked !== null && header.from.aikPub !== asked) return 'wait';
  const block = sendBlock(core, peerId);
  if (block === 'peer-loading' || block === 'not-claimed') return 'wait';
  // Whether this device may write is known once the account's own changes are all loaded.
  if (block === 'not-certified' && !core.identity.state.ownSettled) return 'wait';
  const pin = core.identity.state.contacts.get(peerId)?.pin;
  if (!header || block || !pin) return 'blocked';
  if (!isSameFriend(pin, header.to.aikPub)) return 'other-identity';
  const signs = ownSigns(vault);
  const isCurrent =
    header.to.aikPub === pin.aikPub &&
    header.to.epoch === pin.epoch &&
    header.from.aikPub === signs?.aikPub &&
    header.from.epoch === signs.epoch;
  return isCurrent ? null : 'reseal';
}

/** The longest text that every device of both people can read. */
export async function textCap(core: MessageCore, peerId: string): Promise<number> {
  const { account, vault } = core;
  const context = account && (await vault.messageContext(account.userId, peerId).catch(() => null));
  const isLong = context?.own?.v2 && pinUsable(context.peer) && context.peer.v2;
  return isLong ? MAX_LONG_TEXT_LEN : MAX_TEXT_LEN;
}
