// Seals a secret message for the devices that may read it. Signing is left to the holder of the device's key.
import { aesGcmSeal } from '../../platform/crypto/aesGcm';
import { randomBytes, sha256 } from '../../platform/crypto/crypto';
import { type Bytes, b64u, fromB64, wipe } from '../bytes';
import { type HkWrap, sealHkWrap } from '../devices/hiddenKeys';
import { demand } from '../errors';
import { SECRET_KEY_BYTES } from '../keys';
import { hkIdOf } from '../roster/rosterV2';
import { randomNonce, type SealOptions } from '../sealedBox';
import {
  decodeHeader,
  ENVELOPE_V2_VERSION,
  ENVELOPE_VERSION,
  encodeHeader,
  type MessageParty,
  type SecretHeader,
} from './header';
import { type MessageWrap, messageAad, messageKeys, wrapMessageKey } from './messageKeys';
import { encodePayload, type SecretPayload } from './payload';

export interface SealMessageInput extends Pick<SecretHeader, 'kind' | 'uuid' | 'editSeq' | 'sentAt'> {
  readonly from: Omit<SecretHeader['from'], 'head'>;
  readonly to: Omit<MessageParty, 'head'>;
  /** The hashes of both rosters; they make it a message of version 2. */
  readonly heads?: { readonly from: string; readonly to: string };
  readonly audience: readonly { readonly sdId: string; readonly xPub: string }[];
  /** Hidden keys to which the content key is wrapped as well, at most one for each account. */
  readonly hkWrapsTo?: readonly { readonly userId: string; readonly hkPub: string }[];
  readonly payload: SecretPayload;
}

/** Fixed values make the sealing reproducible; wraps are named by device, hidden-key wraps by account. */
interface SealMessageOptions {
  readonly ck?: Uint8Array;
  readonly nonce?: Uint8Array;
  readonly wraps?: ReadonlyMap<string, SealOptions>;
  readonly hkWraps?: ReadonlyMap<string, SealOptions>;
}

export interface SealedMessage {
  readonly header: SecretHeader;
  readonly headerB64: string;
  readonly headerBytes: Bytes;
  readonly ct: string;
  readonly ctHash: Bytes;
  readonly wraps: readonly MessageWrap[];
  readonly hkWraps: readonly HkWrap[];
}

export function sealMessage(input: SealMessageInput, options: SealMessageOptions = {}): SealedMessage {
  const ck = options.ck ? new Uint8Array(options.ck) : randomBytes(SECRET_KEY_BYTES);
  try {
    return sealWith(ck, input, options);
  } finally {
    wipe(ck);
  }
}

function sealWith(ck: Uint8Array, input: SealMessageInput, options: SealMessageOptions): SealedMessage {
  const { kind, uuid, editSeq, sentAt, from, to, heads, audience, hkWrapsTo = [] } = input;
  const nonce = options.nonce ?? randomNonce();
  const { encKey, keyCommit } = messageKeys(ck, from.userId, uuid, editSeq);
  try {
    const headerBytes = encodeHeader({
      ...(heads && { version: ENVELOPE_V2_VERSION }),
      kind,
      uuid,
      editSeq,
      sentAt,
      from: { ...from, ...(heads && { head: heads.from }) },
      to: { ...to, ...(heads && { head: heads.to }) },
      audience: audience.map((device) => device.sdId),
      nonce: b64u(nonce),
      keyCommit: b64u(keyCommit),
    });
    const payload = encodePayload(input.payload, kind, heads ? ENVELOPE_V2_VERSION : ENVELOPE_VERSION);
    const ciphertext = aesGcmSeal({ key: encKey, nonce, aad: messageAad(headerBytes), plain: payload });
    wipe(payload);
    const owners = new Set(hkWrapsTo.map((owner) => owner.userId));
    demand(owners.size === hkWrapsTo.length, 'bad-input', 'one HK wrap per owner');
    return {
      header: decodeHeader(headerBytes),
      headerB64: b64u(headerBytes),
      headerBytes,
      ct: b64u(ciphertext),
      ctHash: sha256(ciphertext),
      wraps: audience.map(({ sdId, xPub }) => {
        const recipient = fromB64(xPub, 32, 'xPub');
        const seal = options.wraps?.get(sdId);
        return { sdId, wrap: wrapMessageKey(ck, from.userId, uuid, editSeq, sdId, recipient, seal) };
      }),
      hkWraps: hkWrapsTo.map(({ userId, hkPub }) => {
        const seal = options.hkWraps?.get(userId);
        const wrap = sealHkWrap(ck, from.userId, uuid, editSeq, userId, hkPub, seal);
        return { userId, hkId: hkIdOf(hkPub), wrap };
      }),
    };
  } finally {
    wipe(encKey);
  }
}
