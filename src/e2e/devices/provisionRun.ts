// Hands the account's identity from a device that holds it, the approver, to one that joins, the newcomer. The
// server only relays the frames: what makes them safe is the run's secret, which the person carries from one
// screen to the other, a fresh key pair on each side, and a transcript of it all that both sides must agree on.
import { aesGcmOpen, aesGcmSeal } from '../../platform/crypto/aesGcm';
import { hkdfSha256, hmacSha256, randomBytes } from '../../platform/crypto/crypto';
import { x25519Public, x25519Shared } from '../../platform/crypto/curves';
import {
  type Bytes,
  b64u,
  bytesEqual,
  canonicalB64,
  concat,
  fromB64,
  lp,
  Reader,
  u32be,
  wipe,
} from '../bytes';
import { demand, orNull } from '../errors';
import {
  aikPubOf,
  isAcceptableDevicePub,
  isAcceptableSigningPub,
  isCanonicalX25519Pub,
  SECRET_KEY_BYTES,
  SECRET_SIG_BYTES,
  sdIdOf,
  signCtx,
  verifyCtx,
} from '../keys';
import {
  isSecretLabel,
  isSecretUserId,
  platformCode,
  platformFromCode,
  type SecretPlatform,
} from '../labels';
import {
  SECRET_APPROVAL_SECRET_BYTES,
  SECRET_CARRIED_BURNED_MAX,
  SECRET_LINK_SECRET_BYTES,
  SECRET_PROVISION_DATA_MAX,
  SECRET_SDID_BYTES,
} from '../limits';
import type { AnchorBlock } from '../roster/anchor';
import type { CarriedPin } from '../roster/rosterTypes';
import { randomNonce } from '../sealedBox';

export const PROVISION_FRAME_VERSION = 1;
export const PROVISION_KEY_VERSION = 4;
export const LABEL_MAC = 'pq-prov-mac-v1';
export const LABEL_RUN = 'pq-prov-v1';
export const LABEL_KEY_AAD = 'pq-prov-key-v1';
export const LABEL_CONFIRM_A = 'pq-prov-confirm-a-v1';
export const LABEL_CONFIRM_N = 'pq-prov-confirm-n-v1';
export const LABEL_HELLO_SIG = 'pq-prov-hello-v1';
export const LABEL_OFFER_SIG = 'pq-prov-offer-v1';

/** A hello's size without its label. */
const HELLO_BYTES = 196;
const TAG_BYTES = 32;
const NONCE_END = 13;
const KEY_FRAME_BYTES = NONCE_END + 16;
const KEY_PAYLOAD_HEAD_BYTES = 103;
const PINS_MAX = 0xffff;

/** Carried pins up to this many bytes always leave room for the rest of a key frame. */
export const CARRIED_PINS_BUDGET =
  Math.floor((SECRET_PROVISION_DATA_MAX * 3) / 4) -
  KEY_PAYLOAD_HEAD_BYTES -
  (1 + SECRET_CARRIED_BURNED_MAX * SECRET_SDID_BYTES) -
  KEY_FRAME_BYTES;

export function provision(holds: boolean, message: string): asserts holds {
  demand(holds, 'bad-provision', message);
}

// The run.

export interface ProvisionFlow {
  readonly code: number;
  readonly secretBytes: number;
}

export const PROVISION_FLOWS: ReadonlyMap<string, ProvisionFlow> = new Map([
  ['code', { code: 1, secretBytes: SECRET_APPROVAL_SECRET_BYTES }],
  ['link', { code: 2, secretBytes: SECRET_LINK_SECRET_BYTES }],
]);

export type ProvisionFlowName = 'code' | 'link' | 'sas' | 'pair';

interface ProvisionEphemeral {
  readonly sk: Bytes;
  readonly pub: Bytes;
}

/** The approver's side of a run. Whoever made it wipes `eph.sk` and `secret` at its end. */
export interface ProvisionRun {
  readonly flow: ProvisionFlowName;
  readonly userId: string;
  readonly aSdId: string;
  readonly eph: ProvisionEphemeral;
  readonly secret: Bytes;
}

export interface NewcomerSide extends ProvisionRun {
  /** The approver's one-time public key. */
  readonly aPub: Bytes;
  readonly nXPub: Bytes;
  readonly nEdPub: Bytes;
  readonly nEdSk: Bytes;
  readonly label: string;
  readonly platform: SecretPlatform;
}

export const newLinkSecret = (): Bytes => randomBytes(SECRET_LINK_SECRET_BYTES);

export function newProvisionEphemeral(): ProvisionEphemeral {
  const sk = randomBytes(SECRET_KEY_BYTES);
  return { sk, pub: x25519Public(sk) };
}

export interface ProvisionTranscript {
  readonly flow: ProvisionFlowName;
  readonly userId: string;
  readonly aSdId: string;
  readonly aPub: Uint8Array;
  readonly nPub: Uint8Array;
  readonly nXPub: Uint8Array;
  readonly nEdPub: Uint8Array;
  readonly label: string;
  readonly platform: SecretPlatform;
}

/** Each side computes the transcript from what it knows; the run succeeds only when both are the same. */
export function transcriptBytes(
  version: string,
  flows: ReadonlyMap<string, ProvisionFlow>,
  { flow, userId, aSdId, aPub, nPub, nXPub, nEdPub, label, platform }: ProvisionTranscript,
): Bytes {
  provision(isSecretUserId(userId), 'userId');
  provision(isSecretLabel(label), 'label');
  provision([aPub, nPub, nXPub].every(isCanonicalX25519Pub), 'X25519 key');
  provision(isAcceptableSigningPub(nEdPub), 'Ed25519 key');
  const known = flows.get(flow);
  provision(known !== undefined, 'flow');
  return concat(
    lp(version),
    Uint8Array.of(known.code),
    lp(userId),
    fromB64(aSdId, SECRET_SDID_BYTES, 'aSdId'),
    fromB64(sdIdOf(nEdPub), SECRET_SDID_BYTES, 'nSdId'),
    aPub,
    nPub,
    nXPub,
    nEdPub,
    lp(label),
    Uint8Array.of(platformCode(platform)),
  );
}

/** A MAC under a key derived from the run's secret. */
export function secretMac(secret: Uint8Array, label: string, message: Uint8Array): Bytes {
  const key = hkdfSha256({ ikm: secret, salt: new Uint8Array(), info: lp(label), length: 32 });
  const mac = hmacSha256(key, message);
  wipe(key);
  return mac;
}

export function helloMacFor(
  flows: ReadonlyMap<string, ProvisionFlow>,
  flow: ProvisionFlowName,
  secret: Uint8Array,
  transcript: Uint8Array,
): Bytes {
  provision(secret.length === flows.get(flow)?.secretBytes, 'secret length');
  return secretMac(secret, LABEL_MAC, transcript);
}

interface ProvisionRunKeys {
  readonly encKey: Bytes;
  readonly confKey: Bytes;
}

export function provisionRunKeys({
  ownSk,
  peerPub,
  secret,
  transcript,
}: {
  readonly ownSk: Uint8Array;
  readonly peerPub: Uint8Array;
  readonly secret: Uint8Array;
  readonly transcript: Uint8Array;
}): ProvisionRunKeys {
  provision(isAcceptableDevicePub(peerPub), 'ephemeral');
  const shared = orNull(() => x25519Shared(ownSk, peerPub));
  provision(shared !== null, 'X25519 refused the ephemeral');
  const both = hkdfSha256({ ikm: shared, salt: secret, info: concat(lp(LABEL_RUN), transcript), length: 64 });
  const keys = { encKey: both.slice(0, 32), confKey: both.slice(32) };
  wipe(shared, both);
  return keys;
}

/** Proves that a side has derived the run's keys; `a` is the approver, `n` the newcomer. */
export const confirmTag = (confKey: Uint8Array, side: 'a' | 'n', transcript: Uint8Array): Bytes =>
  hmacSha256(confKey, concat(lp(side === 'a' ? LABEL_CONFIRM_A : LABEL_CONFIRM_N), transcript));

// Frames travel as texts.

export function frameText(bytes: Uint8Array): string {
  const text = b64u(bytes);
  provision(text.length <= SECRET_PROVISION_DATA_MAX, 'frame too long');
  return text;
}

export function frameBytes(text: unknown): Bytes {
  const fits = typeof text === 'string' && text !== '' && text.length <= SECRET_PROVISION_DATA_MAX;
  provision(fits, 'frame shape');
  const bytes = canonicalB64(text, SECRET_PROVISION_DATA_MAX);
  provision(bytes !== null, 'frame not base64url');
  const known = bytes[0] === PROVISION_FRAME_VERSION || bytes[0] === PROVISION_KEY_VERSION;
  provision(known, 'frame version');
  return bytes;
}

// The offer: the approver names itself.

export interface ProvisionOffer {
  readonly aPub: Bytes;
  readonly aSdId: string;
  readonly aEdPub: Bytes;
}

/** The bytes that the offer's signature covers and, in version 2, its MAC. */
export const offerStatement = (userId: string, aPub: Uint8Array, aSdId: Uint8Array): Bytes =>
  concat(lp(userId), aPub, aSdId);

export function offerBytes({
  version,
  aPub,
  aSdId,
  userId,
  aEdPub,
  aEdSk,
}: {
  readonly version: number;
  readonly aPub: Uint8Array;
  readonly aSdId: string;
  readonly userId: string;
  readonly aEdPub: Uint8Array;
  readonly aEdSk: Uint8Array;
}): Bytes {
  provision(isSecretUserId(userId), 'userId');
  const sdId = fromB64(aSdId, SECRET_SDID_BYTES, 'aSdId');
  provision(sdIdOf(aEdPub) === aSdId, 'offer sdId');
  const sig = signCtx(aEdSk, LABEL_OFFER_SIG, offerStatement(userId, aPub, sdId));
  return concat(Uint8Array.of(version), aPub, sdId, aEdPub, sig);
}

/** The caller has checked the length of `bytes` and the version in its first byte. */
export function readOffer(bytes: Uint8Array, userId: string): ProvisionOffer {
  const reader = new Reader(bytes.subarray(1), 'bad-provision');
  const aPub = reader.take(32);
  provision(isCanonicalX25519Pub(aPub), 'offer key');
  const sdId = reader.take(SECRET_SDID_BYTES);
  const aEdPub = reader.take(32);
  provision(isAcceptableSigningPub(aEdPub), 'offer signer');
  const aSdId = b64u(sdId);
  provision(sdIdOf(aEdPub) === aSdId, 'offer sdId');
  const sig = reader.take(SECRET_SIG_BYTES);
  const signed = verifyCtx(aEdPub, sig, LABEL_OFFER_SIG, offerStatement(userId, aPub, sdId));
  provision(signed, 'offer signature');
  return { aPub, aSdId, aEdPub };
}

// The hello: the newcomer names itself, and shows that it knows the secret.

export interface ProvisionHello {
  /** The newcomer's one-time public key. */
  readonly nPub: Bytes;
  readonly nXPub: Bytes;
  readonly nEdPub: Bytes;
  readonly label: string;
  readonly platform: SecretPlatform;
  readonly mac: Bytes;
  readonly sig: Bytes;
}

export function helloBytes(version: number, hello: ProvisionHello): Bytes {
  provision(isSecretLabel(hello.label), 'label');
  return concat(
    Uint8Array.of(version),
    hello.nPub,
    hello.nXPub,
    hello.nEdPub,
    lp(hello.label),
    Uint8Array.of(platformCode(hello.platform)),
    hello.mac,
    hello.sig,
  );
}

export function readHello(version: number, bytes: Uint8Array): ProvisionHello {
  provision(bytes[0] === version && bytes.length >= HELLO_BYTES, 'hello');
  provision(bytes.length === HELLO_BYTES + bytes[97]! * 0x100 + bytes[98]!, 'hello length');
  const reader = new Reader(bytes.subarray(1), 'bad-provision');
  const [nPub, nXPub, nEdPub] = [reader.take(32), reader.take(32), reader.take(32)];
  const label = reader.str();
  provision(isSecretLabel(label), 'hello label');
  const platform = platformFromCode(reader.u8());
  return {
    nPub,
    nXPub,
    nEdPub,
    label,
    platform,
    mac: reader.take(TAG_BYTES),
    sig: reader.take(SECRET_SIG_BYTES),
  };
}

export const helloOf = (run: NewcomerSide, mac: Bytes, transcript: Uint8Array): ProvisionHello => ({
  nPub: run.eph.pub,
  nXPub: run.nXPub,
  nEdPub: run.nEdPub,
  label: run.label,
  platform: run.platform,
  mac,
  sig: signCtx(run.nEdSk, LABEL_HELLO_SIG, transcript),
});

export const isHelloProved = (hello: ProvisionHello, mac: Uint8Array, transcript: Uint8Array): boolean =>
  bytesEqual(hello.mac, mac) && verifyCtx(hello.nEdPub, hello.sig, LABEL_HELLO_SIG, transcript);

// The key frame: the approver hands the identity over.

export interface ProvisionKeyPayload {
  readonly aikSk: Bytes;
  /** The account's roster as the approver has it pinned. */
  readonly own: { readonly epoch: number; readonly rosterHash: string };
  readonly pins: readonly CarriedPin[];
  /** Devices that must never be listed again. */
  readonly burned: readonly string[];
  /** The account's hidden key; version 2 alone carries it. */
  readonly hkSk?: Bytes;
  readonly anchor?: AnchorBlock;
}

/** The start of the key payload, the same in both versions. Secrets are not copied. */
export function keyPayloadParts(
  version: number,
  { aikSk, own, pins, burned }: ProvisionKeyPayload,
  confirmA: Uint8Array,
  pinBytes: (pin: CarriedPin) => Bytes,
): Uint8Array[] {
  provision(pins.length <= PINS_MAX, 'pins');
  provision(new Set(pins.map((pin) => pin.userId)).size === pins.length, 'pin userId');
  const lastBurned = [...new Set(burned)].slice(-SECRET_CARRIED_BURNED_MAX);
  return [
    Uint8Array.of(version),
    aikSk,
    confirmA,
    u32be(own.epoch),
    fromB64(own.rosterHash, 32, 'rosterHash'),
    Uint8Array.of(pins.length >> 8, pins.length),
    ...pins.map(pinBytes),
    Uint8Array.of(lastBurned.length),
    ...lastBurned.map((sdId) => fromB64(sdId, SECRET_SDID_BYTES, 'burned')),
  ];
}

/** The start of the key payload as read; `aikSk` is a view of the plaintext and gone once that is wiped. */
interface KeyPayloadView extends Pick<ProvisionKeyPayload, 'own' | 'pins' | 'burned'> {
  readonly aikSk: Uint8Array;
  readonly confirmA: Bytes;
}

/** Expects `reader` to be past the version byte. */
export function readKeyPayload(
  reader: Reader,
  readPin: (own: ProvisionKeyPayload['own'], aikSk: Uint8Array) => CarriedPin,
): KeyPayloadView {
  const aikSk = reader.view(SECRET_KEY_BYTES);
  const confirmA = reader.take(TAG_BYTES);
  const own = { epoch: reader.u32(), rosterHash: b64u(reader.take(32)) };
  provision(own.epoch >= 1, 'own epoch');
  const userIds = new Set<string>();
  const pins = Array.from({ length: reader.u16() }, () => {
    const pin = readPin(own, aikSk);
    provision(!userIds.has(pin.userId), 'pin');
    userIds.add(pin.userId);
    return pin;
  });
  const count = reader.u8();
  provision(count <= SECRET_CARRIED_BURNED_MAX, 'burned');
  const burned = Array.from({ length: count }, () => b64u(reader.take(SECRET_SDID_BYTES)));
  return { aikSk, confirmA, own, pins, burned };
}

export interface OpenedKeyPayload {
  readonly payload: ProvisionKeyPayload;
  readonly confirmA: Bytes;
}

const keyAad = (transcript: Uint8Array): Bytes => concat(lp(LABEL_KEY_AAD), transcript);

export function sealKeyFrame({
  encKey,
  transcript,
  plain,
  nonce = randomNonce(),
}: {
  readonly encKey: Uint8Array;
  readonly transcript: Uint8Array;
  readonly plain: Uint8Array;
  readonly nonce?: Uint8Array;
}): string {
  const sealed = aesGcmSeal({ key: encKey, nonce, aad: keyAad(transcript), plain });
  return frameText(concat(Uint8Array.of(PROVISION_KEY_VERSION), nonce, sealed));
}

export function openKeyFrame({
  encKey,
  transcript,
  data,
}: {
  readonly encKey: Uint8Array;
  readonly transcript: Uint8Array;
  readonly data: unknown;
}): Bytes {
  const frame = frameBytes(data);
  provision(frame[0] === PROVISION_KEY_VERSION && frame.length >= KEY_FRAME_BYTES, 'key frame');
  const [nonce, sealed] = [frame.subarray(1, NONCE_END), frame.subarray(NONCE_END)];
  const plain = orNull(() => aesGcmOpen({ key: encKey, nonce, aad: keyAad(transcript), sealed }));
  provision(plain !== null, 'key frame does not open');
  return plain;
}

export interface SentKeyFrame {
  readonly data: string;
  /** Needed to check the newcomer's confirmation; wipe it after that. */
  readonly confKey: Bytes;
}

/** `encode` writes the key payload in the run's version, with the approver's confirmation in it. */
export function sendKeyFrame(
  run: ProvisionRun,
  nPub: Uint8Array,
  transcript: Uint8Array,
  encode: (confirmA: Uint8Array) => Bytes,
  nonce?: Uint8Array,
): SentKeyFrame {
  const { encKey, confKey } = provisionRunKeys({
    ownSk: run.eph.sk,
    peerPub: nPub,
    secret: run.secret,
    transcript,
  });
  let plain: Bytes | undefined;
  try {
    plain = encode(confirmTag(confKey, 'a', transcript));
    return { data: sealKeyFrame({ encKey, transcript, plain, nonce }), confKey };
  } catch (error) {
    wipe(confKey);
    throw error;
  } finally {
    wipe(encKey, plain);
  }
}

export interface ReceivedKeys {
  readonly payload: ProvisionKeyPayload;
  readonly aikPub: string;
  /** The confirmation to send to the approver. */
  readonly confirmData: string;
}

export function receiveKeyFrame(
  run: NewcomerSide,
  transcript: Uint8Array,
  data: unknown,
  decode: (plain: Bytes) => OpenedKeyPayload,
): ReceivedKeys {
  const { encKey, confKey } = provisionRunKeys({
    ownSk: run.eph.sk,
    peerPub: run.aPub,
    secret: run.secret,
    transcript,
  });
  let plain: Bytes | undefined;
  try {
    plain = openKeyFrame({ encKey, transcript, data });
    const { payload, confirmA } = decode(plain);
    const isApprover = bytesEqual(confirmA, confirmTag(confKey, 'a', transcript));
    if (!isApprover) wipe(payload.aikSk, payload.hkSk);
    provision(isApprover, 'approver confirmation');
    const confirmData = encodeConfirm(confirmTag(confKey, 'n', transcript));
    return { payload, aikPub: b64u(aikPubOf(payload.aikSk)), confirmData };
  } finally {
    wipe(encKey, confKey, plain);
  }
}

// The confirmation: the newcomer has the keys.

export const encodeConfirm = (tag: Uint8Array): string =>
  frameText(concat(Uint8Array.of(PROVISION_FRAME_VERSION), tag));

export function decodeConfirm(data: unknown): Bytes {
  const frame = frameBytes(data);
  provision(frame[0] === PROVISION_FRAME_VERSION && frame.length === 1 + TAG_BYTES, 'confirm');
  return frame.slice(1);
}

export function approverCheckConfirm(confKey: Uint8Array, transcript: Uint8Array, data: unknown): boolean {
  const tag = orNull(() => decodeConfirm(data));
  return tag !== null && bytesEqual(tag, confirmTag(confKey, 'n', transcript));
}
