// Device provisioning for accounts with a roster of version 1. Frames are texts here, and malformed ones throw.
import { ed25519Public } from '../../platform/crypto/curves';
import { type Bytes, bytesEqual, concat, Reader } from '../bytes';
import { SECRET_KEY_BYTES, sdIdOf } from '../keys';
import { encodeCarriedPin, readCarriedPin } from '../roster/carriedPin';
import {
  frameBytes,
  frameText,
  helloBytes,
  helloMacFor,
  helloOf,
  isHelloProved,
  keyPayloadParts,
  type NewcomerSide,
  type OpenedKeyPayload,
  offerBytes,
  PROVISION_FLOWS,
  PROVISION_FRAME_VERSION,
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
  sendKeyFrame,
  transcriptBytes,
} from './provisionRun';

export const LABEL_TRANSCRIPT = 'pq-prov-t-v1';

const OFFER_BYTES = 145;

export const provisionTranscript = (input: ProvisionTranscript): Bytes =>
  transcriptBytes(LABEL_TRANSCRIPT, PROVISION_FLOWS, input);

export const helloMac = (flow: ProvisionFlowName, secret: Uint8Array, transcript: Uint8Array): Bytes =>
  helloMacFor(PROVISION_FLOWS, flow, secret, transcript);

// The offer.

export const encodeOffer = ({
  aPub,
  aSdId,
  userId,
  aEdPub,
  aEdSk,
}: {
  readonly aPub: Uint8Array;
  readonly aSdId: string;
  readonly userId: string;
  readonly aEdPub: Uint8Array;
  readonly aEdSk: Uint8Array;
}): string => frameText(offerBytes({ version: PROVISION_FRAME_VERSION, aPub, aSdId, userId, aEdPub, aEdSk }));

export function decodeOffer(text: unknown, userId: string): ProvisionOffer {
  const bytes = frameBytes(text);
  provision(bytes[0] === PROVISION_FRAME_VERSION && bytes.length === OFFER_BYTES, 'offer');
  return readOffer(bytes, userId);
}

// The hello.

export const encodeHello = (hello: ProvisionHello): string =>
  frameText(helloBytes(PROVISION_FRAME_VERSION, hello));

export const decodeHello = (text: unknown): ProvisionHello =>
  readHello(PROVISION_FRAME_VERSION, frameBytes(text));

/** Keep the transcript: the key frame is bound to it. */
export function newcomerHello(run: NewcomerSide): { data: string; transcript: Bytes } {
  const transcript = provisionTranscript({ ...run, nPub: run.eph.pub });
  provision(bytesEqual(ed25519Public(run.nEdSk), run.nEdPub), 'device key mismatch');
  const mac = helloMac(run.flow, run.secret, transcript);
  return { data: encodeHello(helloOf(run, mac, transcript)), transcript };
}

interface CheckedHello {
  readonly hello: ProvisionHello;
  readonly nSdId: string;
  readonly transcript: Bytes;
}

/** Null for a hello that was made without the run's secret; throws for one that is malformed. */
export function approverCheckHello(run: ProvisionRun, data: unknown): CheckedHello | null {
  const hello = decodeHello(data);
  const transcript = provisionTranscript({ ...run, ...hello, aPub: run.eph.pub });
  const mac = helloMac(run.flow, run.secret, transcript);
  return isHelloProved(hello, mac, transcript) ? { hello, nSdId: sdIdOf(hello.nEdPub), transcript } : null;
}

// The key frame.

function encodeKeyPlain(payload: ProvisionKeyPayload, confirmA: Uint8Array): Bytes {
  provision(payload.aikSk.length === SECRET_KEY_BYTES, 'AIK');
  return concat(...keyPayloadParts(PROVISION_FRAME_VERSION, payload, confirmA, encodeCarriedPin));
}

function decodeKeyPlain(bytes: Uint8Array): OpenedKeyPayload {
  const reader = new Reader(bytes, 'bad-provision');
  provision(reader.u8() === PROVISION_FRAME_VERSION, 'key payload');
  const { aikSk, confirmA, ...rest } = readKeyPayload(reader, () => readCarriedPin(reader));
  reader.end();
  return { payload: { aikSk: new Uint8Array(aikSk), ...rest }, confirmA };
}

export const approverKeyFrame = (
  run: ProvisionRun,
  hello: Pick<ProvisionHello, 'nPub'>,
  transcript: Uint8Array,
  payload: ProvisionKeyPayload,
  nonce?: Uint8Array,
): SentKeyFrame =>
  sendKeyFrame(run, hello.nPub, transcript, (confirmA) => encodeKeyPlain(payload, confirmA), nonce);

export const newcomerOpenKey = (run: NewcomerSide, transcript: Uint8Array, data: unknown): ReceivedKeys =>
  receiveKeyFrame(run, transcript, data, decodeKeyPlain);
