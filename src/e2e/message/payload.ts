// What a secret message says, as only those with its key can read it.
import {
  type Bytes,
  b64u,
  bytesEqual,
  concat,
  fromB64,
  lp,
  Reader,
  u32be,
  utf8,
  utf8Strict,
  wipe,
} from '../bytes';
import { isSecretUserId, wellFormed } from '../labels';
import {
  SECRET_FORWARD_NAME_MAX,
  SECRET_PAYLOAD_MAX_BYTES,
  SECRET_PAYLOAD_V2_MAX_BYTES,
  SECRET_TEXT_MAX,
  SECRET_TEXT_V2_MAX,
  SECRET_UUID_BYTES,
} from '../limits';
import {
  ENVELOPE_V2_VERSION,
  ENVELOPE_VERSION,
  envelope,
  type MessageKind,
  type MessageVersion,
} from './header';

export interface SecretPayload {
  readonly text: string;
  /** The sender agrees that messages of the conversation are forwarded out of the secret chat. */
  readonly allowForwardOut: boolean;
  readonly replyTo?: { readonly fromUserId: string; readonly uuid: string };
  /** The name of a forwarded message's first author. */
  readonly forwardedFrom?: string;
}

const REPLY_FLAG = 1;
const FORWARDED_FLAG = 2;
const ALLOW_OUT_FLAG = 4;

const maxBytes = (version: MessageVersion): number =>
  version === ENVELOPE_V2_VERSION ? SECRET_PAYLOAD_V2_MAX_BYTES : SECRET_PAYLOAD_MAX_BYTES;

/** Whether a text is not blank and survives encoding; a leading byte-order mark would get lost. */
const isContent = (text: unknown, maxLength: number): text is string =>
  typeof text === 'string' &&
  text.length <= maxLength &&
  wellFormed(text) &&
  !text.startsWith('\ufeff') &&
  text.trim() !== '';

export function encodePayload(
  payload: SecretPayload,
  kind: MessageKind,
  version: MessageVersion = ENVELOPE_VERSION,
): Bytes {
  const { text, allowForwardOut, replyTo, forwardedFrom } = payload;
  const isV2 = version === ENVELOPE_V2_VERSION;
  const isControl = kind === 'control';
  envelope(isControl ? text === '' : isContent(text, isV2 ? SECRET_TEXT_V2_MAX : SECRET_TEXT_MAX), 'text');
  envelope(typeof allowForwardOut === 'boolean', 'allowOut');
  envelope(!isControl || (!replyTo && forwardedFrom === undefined), 'control carries content');
  const encoded = utf8(text);
  const parts = isV2 ? [u32be(encoded.length), encoded] : [lp(text)];
  let flags = allowForwardOut ? ALLOW_OUT_FLAG : 0;
  if (replyTo) {
    envelope(isSecretUserId(replyTo.fromUserId), 'replyTo');
    flags |= REPLY_FLAG;
    parts.push(lp(replyTo.fromUserId), fromB64(replyTo.uuid, SECRET_UUID_BYTES, 'replyTo'));
  }
  if (forwardedFrom !== undefined) {
    envelope(isContent(forwardedFrom, SECRET_FORWARD_NAME_MAX), 'forwardedFrom');
    flags |= FORWARDED_FLAG;
    parts.push(lp(forwardedFrom));
  }
  const bytes = concat(Uint8Array.of(version, flags), ...parts);
  wipe(encoded, ...parts);
  envelope(bytes.length <= maxBytes(version), 'too large');
  return bytes;
}

export function decodePayload(
  bytes: Uint8Array,
  kind: MessageKind,
  version: MessageVersion = ENVELOPE_VERSION,
): SecretPayload {
  envelope(bytes.length <= maxBytes(version), 'too large');
  const reader = new Reader(bytes, 'bad-envelope');
  envelope(reader.u8() === version, 'version');
  const flags = reader.u8();
  envelope(flags <= (REPLY_FLAG | FORWARDED_FLAG | ALLOW_OUT_FLAG), 'flags');
  const textLength = version === ENVELOPE_V2_VERSION ? reader.u32() : reader.u16();
  const payload: SecretPayload = {
    text: utf8Strict(reader.view(textLength), 'bad-envelope'),
    allowForwardOut: (flags & ALLOW_OUT_FLAG) !== 0,
    ...(flags & REPLY_FLAG && {
      replyTo: { fromUserId: reader.str(), uuid: b64u(reader.take(SECRET_UUID_BYTES)) },
    }),
    ...(flags & FORWARDED_FLAG && { forwardedFrom: reader.str() }),
  };
  reader.end();
  const again = encodePayload(payload, kind, version);
  const canonical = bytesEqual(again, bytes);
  wipe(again);
  envelope(canonical, 'not canonical');
  return payload;
}
