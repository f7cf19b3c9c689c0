// Device provisioning for accounts with a roster of version 2. The offer proves that the approver knows the secret,
// the hidden key and the recovery anchor travel along, and a QR code that the approver shows can start a run.
import { randomBytes } from '../../platform/crypto/crypto';
import { jsonObject } from '../../vocabulary/jsonObject';
import { type Bytes, b64u, bytesEqual, canonicalB64, concat, fromB64, lp, Reader } from '../bytes';
import { orNull } from '../errors';
import { aikPubOf, isCanonicalX25519Pub, isSdIdShape, SECRET_KEY_BYTES, sdIdOf } from '../keys';
import {
  SECRET_HELD_ROSTERS_CARRIED_MAX,
  SECRET_LINK_SECRET_BYTES,
  SECRET_PAIR_SECRET_BYTES,
  SECRET_PAIR_TICKET_LEN,
  SECRET_SDID_BYTES,
} from '../limits';
import { type AnchorBlock, encodeAnchorBlock, readAnchorBlock } from '../roster/anchor';
import {
  carriedRosters,
  encodeCarriedPin,
  encodeHeldRoster,
  readCarriedPin,
  readHeldRoster,
} from '../roster/carriedPin';
import type { CarriedPin } from '../roster/rosterTypes';
import {
  helloBytes,
  helloMacFor,
  helloOf,
  isHelloProved,
  keyPayloadParts,
  type NewcomerSide,
  type OpenedKeyPayload,
  offerBytes,
  offerStatement,
  PROVISION_FLOWS,
  type ProvisionFlow,
  type ProvisionFlowName,
  type ProvisionHello,
  type ProvisionKeyPayload,
  type ProvisionOffer,
  type ProvisionRun,
  type ProvisionTranscript,
  provision,
  type ReceivedKeys,
  readHello,
  readKeyPayload,
  readOffer,
  receiveKeyFrame,
  type SentKeyFrame,
  secretMac,
  sendKeyFrame,
  transcriptBytes,
} from './provisionRun';

export const LABEL_TRANSCRIPT_V2 = 'pq-prov-t-v2';
export const LABEL_OFFER_MAC_V2 = 'pq-prov-offer-mac-v2';
export const PROVISION_FRAME_V2 = 2;
export const PAIR_QR_TYPE = 'rozerivu-secret-pair';

const OFFER_V2_BYTES = 177;
const OFFER_MAC_AT = 145;
const TICKET_PREFIX = 'p_';

const FLOWS: ReadonlyMap<string, ProvisionFlow> = new Map([
  ...PROVISION_FLOWS,
  ['sas', { code: 3, secretBytes: SECRET_LINK_SECRET_BYTES }],
  ['pair', { code: 4, secretBytes: SECRET_PAIR_SECRET_BYTES }],
]);

/** The server's ticket for a pair run; an empty text for any other run. */
interface Ticketed {
  readonly ticket: string;
}

export const isPairTicket = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length === SECRET_PAIR_TICKET_LEN &&
  value.startsWith(TICKET_PREFIX) &&
  canonicalB64(value.slice(TICKET_PREFIX.length), 16) !== null;

export function provisionTranscriptV2(input: ProvisionTranscript & Ticketed): Bytes {
  const { flow, ticket } = input;
  const bytes = transcriptBytes(LABEL_TRANSCRIPT_V2, FLOWS, input);
  provision(flow === 'pair' ? isPairTicket(ticket) : ticket === '', 'ticket');
  return concat(bytes, lp(ticket));
}

// The offer.

export const offerMacV2 = (secret: Uint8Array, userId: string, aPub: Uint8Array, aSdId: Uint8Array): Bytes =>
  secretMac(secret, LABEL_OFFER_MAC_V2, offerStatement(userId, aPub, aSdId));

export function encodeOfferV2({
  aPub,
  aSdId,
  userId,
  aEdPub,
  aEdSk,
  secret,
}: {
  readonly aPub: Uint8Array;
  readonly aSdId: string;
  readonly userId: string;
  readonly aEdPub: Uint8Array;
  readonly aEdSk: Uint8Array;
  readonly secret: Uint8Array;
}): Bytes {
  const offer = offerBytes({ version: PROVISION_FRAME_V2, aPub, aSdId, userId, aEdPub, aEdSk });
  return concat(offer, offerMacV2(secret, userId, aPub, fromB64(aSdId, SECRET_SDID_BYTES, 'aSdId')));
}

export function decodeOfferV2(frame: Uint8Array, userId: string, secret: Uint8Array): ProvisionOffer | null {
  if (frame.length !== OFFER_V2_BYTES || frame[0] !== PROVISION_FRAME_V2) return null;
  const offer = orNull(() => readOffer(frame, userId));
  if (!offer) return null;
  const mac = offerMacV2(secret, userId, offer.aPub, fromB64(offer.aSdId, SECRET_SDID_BYTES, 'aSdId'));
  return bytesEqual(mac, frame.subarray(OFFER_MAC_AT)) ? offer : null;
}

// The hello.

export const helloMacV2 = (flow: ProvisionFlowName, secret: Uint8Array, transcript: Uint8Array): Bytes =>
  helloMacFor(FLOWS, flow, secret, transcript);

export const encodeHelloV2 = (hello: ProvisionHello): Bytes => helloBytes(PROVISION_FRAME_V2, hello);

export function newcomerHelloV2(run: NewcomerSide & Ticketed): { frame: Bytes; transcript: Bytes } {
  const transcript = provisionTranscriptV2({ ...run, nPub: run.eph.pub });
  const mac = helloMacV2(run.flow, run.secret, transcript);
  return { frame: encodeHelloV2(helloOf(run, mac, transcript)), transcript };
}

interface CheckedHelloV2 extends Omit<ProvisionHello, 'mac' | 'sig'> {
  readonly nSdId: string;
  readonly transcript: Bytes;
}

/** Null for every fault of the frame; throws for a secret that does not fit the run's flow. */
export function approverCheckHelloV2(run: ProvisionRun & Ticketed, frame: Uint8Array): CheckedHelloV2 | null {
  const read = orNull(() => {
    const hello = readHello(PROVISION_FRAME_V2, frame);
    return { hello, transcript: provisionTranscriptV2({ ...run, ...hello, aPub: run.eph.pub }) };
  });
  if (!read) return null;
  const { hello, transcript } = read;
  if (!isHelloProved(hello, helloMacV2(run.flow, run.secret, transcript), transcript)) return null;
  const { mac: _mac, sig: _sig, ...newcomer } = hello;
  return { ...newcomer, nSdId: sdIdOf(hello.nEdPub), transcript };
}

// The key frame.

export const keyPayloadV2ExtraBytes = (anchor?: AnchorBlock): number =>
  SECRET_KEY_BYTES + 1 + (anchor ? encodeAnchorBlock(anchor).length : 0);

/** A contact's pin travels without the ids of hidden keys, which only the contact's own devices need. */
function pinV2Bytes(pin: CarriedPin, ownUserId: string): Bytes {
  const held = carriedRosters(pin).map((roster) =>
    pin.userId === ownUserId ? roster : { ...roster, hkIds: [], hkIdsTruncated: false },
  );
  return concat(encodeCarriedPin(pin), Uint8Array.of(held.length), ...held.map(encodeHeldRoster));
}

export function encodeKeyPlainV2(
  payload: ProvisionKeyPayload,
  confirmA: Uint8Array,
  ownUserId: string,
): Bytes {
  const { aikSk, hkSk, anchor } = payload;
  provision(aikSk.length === SECRET_KEY_BYTES && hkSk?.length === SECRET_KEY_BYTES, 'key');
  return concat(
    ...keyPayloadParts(PROVISION_FRAME_V2, payload, confirmA, (pin) => pinV2Bytes(pin, ownUserId)),
    hkSk,
    ...(anchor ? [Uint8Array.of(1), encodeAnchorBlock(anchor)] : [Uint8Array.of(0)]),
  );
}

export function decodeKeyPlainV2(bytes: Uint8Array, ownUserId: string): OpenedKeyPayload {
  const reader = new Reader(bytes, 'bad-provision');
  provision(bytes[0] === PROVISION_FRAME_V2, 'key payload v2');
  reader.u8();
  const head = readKeyPayload(reader, (own, aikSk) => {
    const pin = readCarriedPin(reader);
    const count = reader.u8();
    provision(count <= SECRET_HELD_ROSTERS_CARRIED_MAX, 'held rosters');
    const heldRosters = Array.from({ length: count }, () => readHeldRoster(reader));
    if (pin.userId === ownUserId) {
      const isOwn = pin.epoch === own.epoch && pin.rosterHash === own.rosterHash;
      provision(isOwn && pin.aikPub === b64u(aikPubOf(aikSk)), 'own pin');
    } else {
      const bare = heldRosters.every((held) => held.hkIds.length === 0);
      provision(bare, 'a contact held roster carries hkIds');
    }
    return count > 0 ? { ...pin, heldRosters } : pin;
  });
  const hkSk = reader.view(SECRET_KEY_BYTES);
  const flag = reader.u8();
  provision(flag <= 1, 'anchor flag');
  const anchor = flag === 1 && readAnchorBlock(reader);
  reader.end();
  const { aikSk, confirmA, ...rest } = head;
  const secrets = { aikSk: new Uint8Array(aikSk), hkSk: new Uint8Array(hkSk) };
  return { payload: { ...rest, ...secrets, ...(anchor && { anchor }) }, confirmA };
}

export const approverKeyFrameV2 = (
  run: ProvisionRun,
  nPub: Uint8Array,
  transcript: Uint8Array,
  payload: ProvisionKeyPayload,
  ownUserId: string,
  nonce?: Uint8Array,
): SentKeyFrame =>
  sendKeyFrame(run, nPub, transcript, (confirmA) => encodeKeyPlainV2(payload, confirmA, ownUserId), nonce);

export const newcomerOpenKeyV2 = (
  run: NewcomerSide,
  transcript: Uint8Array,
  data: unknown,
  ownUserId: string,
): ReceivedKeys => receiveKeyFrame(run, transcript, data, (plain) => decodeKeyPlainV2(plain, ownUserId));

// The pair QR code, which the approver shows.

export interface PairQr extends Ticketed {
  readonly userId: string;
  readonly aSdId: string;
  readonly aPub: Bytes;
  readonly secret: Bytes;
}

export const newPairSecret = (): Bytes => randomBytes(SECRET_PAIR_SECRET_BYTES);

export const buildPairQr = ({ userId, aSdId, aPub, ticket, secret }: PairQr): string =>
  JSON.stringify({
    t: PAIR_QR_TYPE,
    v: 1,
    u: userId,
    sd: aSdId,
    a: b64u(aPub),
    k: ticket,
    s: b64u(secret),
  });

export function parsePairQr(text: unknown, userId: string): PairQr | null {
  const qr = jsonObject(text);
  if (qr?.t !== PAIR_QR_TYPE || qr.v !== 1 || qr.u !== userId || Object.keys(qr).length !== 7) return null;
  const { sd: aSdId, k: ticket } = qr;
  const aPub = canonicalB64(qr.a, 32);
  const secret = canonicalB64(qr.s, SECRET_PAIR_SECRET_BYTES);
  if (!aPub || !isCanonicalX25519Pub(aPub) || secret?.length !== SECRET_PAIR_SECRET_BYTES) return null;
  return isSdIdShape(aSdId) && isPairTicket(ticket) ? { userId, aSdId, aPub, ticket, secret } : null;
}
