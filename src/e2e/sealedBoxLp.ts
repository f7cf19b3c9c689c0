// Sealed boxes of the secret chats. The bind names what the secret belongs to, and enters the key and the
// associated data: a box moved to another message, device or account does not open.
import { type Bytes, b64u, canonicalB64, concat, lp } from './bytes';
import { demand, SecretError } from './errors';
import { isCanonicalX25519Pub, SECRET_KEY_BYTES } from './keys';
import { SEALED_BOX_OVERHEAD } from './limits';
import { openBytesFromDevice, type SealOptions, sealBytesToDevice, sealOnce } from './sealedBox';

export interface SealFormat {
  /** First byte of the box. */
  readonly version: number;
  readonly infoLabel: string;
  readonly aadLabel: string;
}

export function sealBound(
  format: SealFormat,
  {
    bind,
    recipientPub,
    plain,
  }: { readonly bind: Uint8Array; readonly recipientPub: Uint8Array; readonly plain: Uint8Array },
  options: SealOptions = {},
): Bytes {
  if (!isCanonicalX25519Pub(recipientPub)) throw new SecretError('bad-input', 'seal recipient key');
  const info = concat(lp(format.infoLabel), bind);
  const aad = concat(lp(format.aadLabel), bind);
  return sealOnce(recipientPub, options, (ephemeral) =>
    sealBytesToDevice({ plain, info, aad, ephemeral, version: format.version, nonce: options.nonce }),
  );
}

/** Null when the box is not of this format or does not open under this bind and key. */
export function openBound(
  format: SealFormat,
  {
    bind,
    box,
    secretKey,
    publicKey,
  }: {
    readonly bind: Uint8Array;
    readonly box: Uint8Array;
    readonly secretKey: Uint8Array;
    readonly publicKey?: Bytes;
  },
): Bytes | null {
  const plainLength = box.length - SEALED_BOX_OVERHEAD;
  if (plainLength <= 0 || box[0] !== format.version || secretKey.length !== SECRET_KEY_BYTES) return null;
  try {
    const info = concat(lp(format.infoLabel), bind);
    const aad = concat(lp(format.aadLabel), bind);
    return openBytesFromDevice({
      box,
      info,
      aad,
      secretKey,
      version: format.version,
      plainLength,
      publicKey,
    });
  } catch {
    return null;
  }
}

/** The box that a text holds, or null when it holds none of this format or a longer one. */
export function boxOf(format: SealFormat, text: unknown, maxBytes: number): Bytes | null {
  const box = canonicalB64(text, maxBytes);
  return box?.[0] === format.version ? box : null;
}

// Wraps: boxes that carry one key of 32 bytes.

const WRAP_BYTES = SEALED_BOX_OVERHEAD + SECRET_KEY_BYTES;

export const isKeyWrap = (format: SealFormat, text: unknown): text is string =>
  boxOf(format, text, WRAP_BYTES)?.length === WRAP_BYTES;

export function demandCk(ck: Uint8Array): void {
  demand(ck.length === SECRET_KEY_BYTES, 'bad-input', 'CK length');
}

/** Doesn't check the length of `ck`: callers do so first, with `demandCk`. */
export function wrapKey(
  format: SealFormat,
  {
    bind,
    recipientPub,
    ck,
  }: { readonly bind: Uint8Array; readonly recipientPub: Uint8Array; readonly ck: Uint8Array },
  options?: SealOptions,
): string {
  return b64u(sealBound(format, { bind, recipientPub, plain: ck }, options));
}

export function unwrapKey(
  format: SealFormat,
  {
    bind,
    wrap,
    secretKey,
    publicKey,
  }: {
    readonly bind: Uint8Array;
    readonly wrap: unknown;
    readonly secretKey: Uint8Array;
    readonly publicKey?: Bytes;
  },
): Bytes | null {
  const box = boxOf(format, wrap, WRAP_BYTES);
  return box?.length === WRAP_BYTES ? openBound(format, { bind, box, secretKey, publicKey }) : null;
}
