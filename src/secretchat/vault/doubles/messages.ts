// Messages between the phones, as a server would hand them on: with the wrap for the reading device alone.
import { b64u, fromB64 } from '../../../e2e/bytes';
import { newMessageUuid } from '../../../e2e/message/header';
import { openMessage, type SecretOpenResult } from '../../../e2e/message/openMessage';
import { sealMessage } from '../../../e2e/message/sealMessage';
import { pinSendView } from '../../../e2e/roster/pin';
import type { Phone } from './phones';

export interface Sent {
  readonly from: string;
  readonly at: number;
  readonly header: string;
  readonly ct: string;
  readonly ctHash: string;
  /** Empty when the vault refused to sign. */
  readonly sig: string;
  readonly wraps: ReturnType<typeof sealMessage>['wraps'];
  readonly hkWraps: ReturnType<typeof sealMessage>['hkWraps'];
}

export async function write(phone: Phone, contactId: string, text: string, at: number): Promise<Sent> {
  const { userId, vault } = phone;
  const { sdId, own, peer } = (await vault.messageContext(userId, contactId))!;
  if (!own || !peer) throw new Error('Nobody to write to, or nobody to write as.');
  const [mine, theirs] = [pinSendView(own), pinSendView(peer)];
  const sealed = sealMessage({
    kind: 'send',
    uuid: newMessageUuid(),
    editSeq: 0,
    sentAt: at,
    from: { userId, aikPub: own.aikPub, epoch: own.epoch, sdId },
    to: { userId: contactId, aikPub: peer.aikPub, epoch: peer.epoch },
    ...(own.v2 && peer.v2 && { heads: { from: own.rosterHash, to: peer.rosterHash } }),
    audience: [...own.devices, ...peer.devices.filter((device) => !theirs.dropped.has(device.sdId))],
    hkWrapsTo: [
      { userId, hkPub: mine.hkPub },
      { userId: contactId, hkPub: theirs.hkPub },
    ].flatMap(({ userId, hkPub }) => (hkPub ? [{ userId, hkPub }] : [])),
    payload: { text, allowForwardOut: false },
  });
  const ctHash = b64u(sealed.ctHash);
  const sig = (await vault.signMessage(userId, sealed.headerB64, ctHash)) ?? '';
  return {
    from: userId,
    at,
    header: sealed.headerB64,
    ct: sealed.ct,
    ctHash,
    sig,
    wraps: sealed.wraps,
    hkWraps: sealed.hkWraps,
  };
}

async function open(phone: Phone, contactId: string, sent: Sent): Promise<SecretOpenResult> {
  const { userId, vault } = phone;
  const context = (await vault.messageContext(userId, contactId))!;
  const hk = await vault.hkContext(userId);
  const bytes = (key: string | null) => key && fromB64(key, 32, 'key');
  const wrap = sent.wraps.find((one) => one.sdId === context.sdId)?.wrap;
  const { header, ct, sig } = sent;
  return openMessage(
    { header, ct, sig, ...(wrap && { wrap }), hkWraps: sent.hkWraps.filter((one) => one.userId === userId) },
    {
      myUserId: userId,
      peerId: contactId,
      mySdId: context.sdId,
      rowAt: sent.at,
      fetched: true,
      ownFetched: true,
      rowIsNew: true,
      pins: { own: context.own, peer: context.peer },
      unwrap: async (request) => bytes(await vault.openMessageKey(userId, request)) || null,
      ...(hk && {
        hk: {
          held: new Set(hk.held),
          listed: new Set(hk.listed),
          unwrap: async (request) => bytes(await vault.openMessageHkKey(userId, request)) || null,
        },
      }),
    },
  );
}

/**
 * The text with its warnings, or the reason why there is none. Leaves out the warning that the sending device was
 * removed since, which is no fault.
 */
export async function read(phone: Phone, contactId: string, sent: Sent): Promise<string> {
  const opened = await open(phone, contactId, sent);
  if (!opened.ok) return `(${opened.reason})`;
  const warnings = opened.warnings.filter((warning) => warning !== 'removed-device');
  return [opened.payload.text, ...warnings].join(' ! ');
}
