// The header of a secret message: who sent which version of it to whom, and under which keys. The server reads
// it too.
import { randomBytes } from '../../platform/crypto/crypto';
import {
  type Bytes,
  b64u,
  bytesEqual,
  compareBytes,
  concat,
  decodeB64,
  fromB64,
  isCanonicalB64,
  isWholeNumber,
  lp,
  Reader,
  U32_MAX,
  u32be,
  u64be,
} from '../bytes';
import { demand } from '../errors';
import { isAcceptableSigningPub } from '../keys';
import { isSecretUserId } from '../labels';
import {
  SECRET_AUDIENCE_MAX,
  SECRET_HEADER_MAX_BYTES,
  SECRET_HEADER_V2_MAX_BYTES,
  SECRET_SDID_BYTES,
  SECRET_UUID_BYTES,
} from '../limits';

export const ENVELOPE_VERSION = 1;
export const ENVELOPE_V2_VERSION = 2;
export const MESSAGE_NONCE_BYTES = 12;

export type MessageVersion = typeof ENVELOPE_VERSION | typeof ENVELOPE_V2_VERSION;
/** A control message carries the sender's consent to forwarding, and no text. */
export type MessageKind = 'send' | 'edit' | 'control';

const KINDS: readonly MessageKind[] = ['send', 'edit', 'control'];

/** An account as the sender had it pinned. */
export interface MessageParty {
  readonly userId: string;
  readonly aikPub: string;
  readonly epoch: number;
  /** The hash of the roster at `epoch`; only in version 2. */
  readonly head?: string;
}

export interface SecretHeader {
  readonly version?: typeof ENVELOPE_V2_VERSION;
  readonly kind: MessageKind;
  /** An edit carries the uuid of the message that it changes. */
  readonly uuid: string;
  /** 0 for the original message, one higher for each edit. */
  readonly editSeq: number;
  readonly sentAt: number;
  readonly from: MessageParty & { readonly sdId: string };
  readonly to: MessageParty;
  /** The devices of both accounts that got the key. */
  readonly audience: readonly string[];
  readonly nonce: string;
  readonly keyCommit: string;
}

export const newMessageUuid = (): string => b64u(randomBytes(SECRET_UUID_BYTES));

export const isV2Header = (bytes: Uint8Array): boolean => bytes[0] === ENVELOPE_V2_VERSION;

export function envelope(holds: boolean, message: string): asserts holds {
  demand(holds, 'bad-envelope', message);
}

const isEpoch = (value: unknown): boolean => isWholeNumber(value, 1, U32_MAX);

function identityBytes(aikPub: string, field: string): Bytes {
  const bytes = fromB64(aikPub, 32, field);
  envelope(isAcceptableSigningPub(bytes), `${field} not acceptable`);
  return bytes;
}

const headBytes = (head: string | undefined, field: string): Bytes =>
  head === undefined ? new Uint8Array() : fromB64(head, 32, field);

/** Any order of the audience gives the same bytes. */
export function encodeHeader(header: SecretHeader): Bytes {
  const { version = ENVELOPE_VERSION, kind, editSeq, from, to } = header;
  const isV2 = version === ENVELOPE_V2_VERSION;
  envelope(isV2 || version === ENVELOPE_VERSION, 'version');
  const heads = [from.head, to.head];
  envelope(
    heads.every((head) => (head !== undefined) === isV2),
    'head hashes vs version',
  );
  envelope(KINDS.includes(kind), 'kind');
  envelope(isWholeNumber(editSeq, 0, U32_MAX), 'editSeq');
  envelope((kind === 'edit') === editSeq > 0, 'editSeq/kind');
  envelope(isSecretUserId(from.userId) && isSecretUserId(to.userId), 'userId');
  envelope(from.userId !== to.userId, 'to self');
  envelope(isEpoch(from.epoch) && isEpoch(to.epoch), 'epoch');
  const uuid = fromB64(header.uuid, SECRET_UUID_BYTES, 'uuid');
  const sdId = fromB64(from.sdId, SECRET_SDID_BYTES, 'fromSdId');
  const audience = header.audience.map((id) => fromB64(id, SECRET_SDID_BYTES, 'audience'));
  envelope(audience.length >= 1 && audience.length <= SECRET_AUDIENCE_MAX, 'audience size');
  envelope(new Set(header.audience).size === audience.length, 'audience dup');
  envelope(header.audience.includes(from.sdId), 'sender not in audience');
  const bytes = concat(
    Uint8Array.of(version, KINDS.indexOf(kind) + 1),
    uuid,
    u32be(editSeq),
    u64be(header.sentAt),
    lp(from.userId),
    sdId,
    identityBytes(from.aikPub, 'fromAikPub'),
    u32be(from.epoch),
    headBytes(from.head, 'fromHead'),
    lp(to.userId),
    identityBytes(to.aikPub, 'toAikPub'),
    u32be(to.epoch),
    headBytes(to.head, 'toHead'),
    Uint8Array.of(audience.length),
    ...audience.sort(compareBytes),
    fromB64(header.nonce, MESSAGE_NONCE_BYTES, 'nonce'),
    fromB64(header.keyCommit, 32, 'keyCommit'),
  );
  envelope(bytes.length <= (isV2 ? SECRET_HEADER_V2_MAX_BYTES : SECRET_HEADER_MAX_BYTES), 'too large');
  return bytes;
}

export function decodeHeader(bytes: Uint8Array): SecretHeader {
  envelope(bytes.length <= SECRET_HEADER_V2_MAX_BYTES, 'too large');
  const reader = new Reader(bytes, 'bad-envelope');
  const version = reader.u8();
  const isV2 = version === ENVELOPE_V2_VERSION;
  envelope(isV2 || version === ENVELOPE_VERSION, 'version');
  const kind = KINDS[reader.u8() - 1];
  envelope(kind !== undefined, 'kind');
  const take = (count: number) => b64u(reader.take(count));
  const head = () => (isV2 ? { head: take(32) } : {});
  const header: SecretHeader = {
    ...(isV2 && { version }),
    kind,
    uuid: take(SECRET_UUID_BYTES),
    editSeq: reader.u32(),
    sentAt: reader.u64(),
    from: {
      userId: reader.str(),
      sdId: take(SECRET_SDID_BYTES),
      aikPub: take(32),
      epoch: reader.u32(),
      ...head(),
    },
    to: { userId: reader.str(), aikPub: take(32), epoch: reader.u32(), ...head() },
    audience: Array.from({ length: reader.u8() }, () => take(SECRET_SDID_BYTES)),
    nonce: take(MESSAGE_NONCE_BYTES),
    keyCommit: take(32),
  };
  reader.end();
  envelope(bytesEqual(encodeHeader(header), bytes), 'not canonical');
  return header;
}

export function decodeHeaderB64(text: unknown): { header: SecretHeader; bytes: Bytes } {
  envelope(typeof text === 'string', 'header');
  const bytes = decodeB64(text);
  envelope(bytes !== null, 'header is not base64url');
  envelope(isCanonicalB64(text), 'header not canonical base64url');
  return { header: decodeHeader(bytes), bytes };
}
