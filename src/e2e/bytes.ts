// The parts that every byte format of the secret chats is built from. Base64url and the reading of UTF-8 are written
// out here because the rules are stricter than the platform's decoders.
import { equalBytes } from '@noble/ciphers/utils.js';
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { SecretError, type SecretErrorKind, WrapError } from './errors';

export type Bytes = Uint8Array<ArrayBuffer>;

export { bytesToHex as hexOf, concatBytes as concat, equalBytes as bytesEqual, utf8ToBytes as utf8 };

/** Overwrites secrets that are no longer needed. */
export function wipe(...secrets: readonly (Uint8Array | null | undefined)[]): void {
  for (const secret of secrets) secret?.fill(0);
}

export function compareBytes(a: Uint8Array, b: Uint8Array): number {
  const shared = Math.min(a.length, b.length);
  for (let i = 0; i < shared; i++) if (a[i] !== b[i]) return a[i]! - b[i]!;
  return a.length - b.length;
}

// Base64url without padding.

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
const SEXTETS = new Int8Array(128).fill(-1);
for (let i = 0; i < ALPHABET.length; i++) SEXTETS[ALPHABET.charCodeAt(i)] = i;

export function b64u(bytes: Uint8Array): string {
  let text = '';
  let i = 0;
  for (; i + 2 < bytes.length; i += 3) {
    const word = (bytes[i]! << 16) | (bytes[i + 1]! << 8) | bytes[i + 2]!;
    text +=
      ALPHABET[word >> 18]! +
      ALPHABET[(word >> 12) & 63]! +
      ALPHABET[(word >> 6) & 63]! +
      ALPHABET[word & 63]!;
  }
  if (i + 1 === bytes.length) text += ALPHABET[bytes[i]! >> 2]! + ALPHABET[(bytes[i]! & 3) << 4]!;
  else if (i + 2 === bytes.length) {
    const word = (bytes[i]! << 8) | bytes[i + 1]!;
    text += ALPHABET[word >> 10]! + ALPHABET[(word >> 4) & 63]! + ALPHABET[(word & 15) << 2]!;
  }
  return text;
}

/**
 * Null for a character outside the alphabet or an impossible length. Leftover bits of the last character may be set;
 * `isCanonicalB64` refuses those.
 */
export function decodeB64(text: string): Bytes | null {
  if (text.length % 4 === 1) return null;
  const out = new Uint8Array(Math.floor((text.length * 3) / 4));
  let word = 0;
  let bits = 0;
  let at = 0;
  for (let i = 0; i < text.length; i++) {
    const sextet = SEXTETS[text.charCodeAt(i)] ?? -1;
    if (sextet < 0) return null;
    word = ((word << 6) | sextet) & 0xffff;
    bits += 6;
    if (bits >= 8) {
      bits -= 8;
      out[at++] = word >> bits;
    }
  }
  return out;
}

/**
 * Whether a text that decodes is also the one that its bytes encode to: the leftover bits of its last character are 0.
 */
export function isCanonicalB64(text: string): boolean {
  const spare = [0, 0, 15, 3][text.length % 4]!;
  return (SEXTETS[text.charCodeAt(text.length - 1)]! & spare) === 0;
}

/** The bytes of a non-empty canonical text of at most `maxBytes` bytes, else null. */
export function canonicalB64(text: unknown, maxBytes: number): Bytes | null {
  if (typeof text !== 'string' || text === '' || text.length > Math.ceil((maxBytes * 4) / 3)) return null;
  const bytes = decodeB64(text);
  return bytes && isCanonicalB64(text) ? bytes : null;
}

/** The bytes of a canonical text, exactly `length` of them; errors call the value `field`. */
export function fromB64(text: unknown, length: number, field: string): Bytes {
  if (typeof text !== 'string') throw new SecretError('bad-input', `${field} is not a string`);
  const bytes = decodeB64(text);
  if (!bytes) throw new SecretError('bad-input', `${field} is not base64url`);
  if (bytes.length !== length || !isCanonicalB64(text)) {
    throw new SecretError('bad-input', `${field} is not exactly ${length} bytes`);
  }
  return bytes;
}

// UTF-8 texts.

const SMALLEST_OF_LENGTH = [0, 0, 0x80, 0x800, 0x10000];
const UNITS_AT_ONCE = 8192;

/**
 * Decodes UTF-8, and refuses whatever would not encode back to the same bytes, as well as a byte-order mark at the
 * start, which other readers drop. Reads all the bytes even after a fault.
 */
export function utf8Strict(bytes: Uint8Array, kind: SecretErrorKind = 'bad-roster'): string {
  const units = new Uint16Array(bytes.length);
  let count = 0;
  let sound = !(bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf);
  for (let i = 0; i < bytes.length; ) {
    const lead = bytes[i]!;
    const length = lead < 0x80 ? 1 : lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : 2;
    let code = length === 1 ? lead : lead & (0x7f >> length);
    for (let next = 1; next < length; next++) {
      const byte = bytes[i + next] ?? 0;
      sound = (byte & 0xc0) === 0x80 && sound;
      code = (code << 6) | (byte & 63);
    }
    sound =
      (lead < 0x80 || (lead >= 0xc2 && lead <= 0xf4)) &&
      code >= SMALLEST_OF_LENGTH[length]! &&
      code <= 0x10ffff &&
      (code < 0xd800 || code > 0xdfff) &&
      sound;
    if (code > 0xffff) {
      units[count++] = 0xd800 + ((code - 0x10000) >> 10);
      units[count++] = 0xdc00 + ((code - 0x10000) & 0x3ff);
    } else units[count++] = code;
    i += length;
  }
  if (!sound) throw new SecretError(kind, 'not UTF-8');
  let text = '';
  for (let i = 0; i < count; i += UNITS_AT_ONCE) {
    text += String.fromCharCode(...units.subarray(i, Math.min(i + UNITS_AT_ONCE, count)));
  }
  return text;
}

/** A text in UTF-8 with its byte count, 16 bits, in front. */
export function lp(text: string): Bytes {
  const bytes = utf8ToBytes(text);
  if (bytes.length > 0xffff) throw new WrapError('bad-input', 'id too long');
  return concatBytes(Uint8Array.of(bytes.length >> 8, bytes.length), bytes);
}

// Integers, big-endian.

export const isWholeNumber = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max;

export const U32_MAX = 0xffffffff;

const word = (value: number) => [value >>> 24, value >>> 16, value >>> 8, value] as const;

export function u32be(value: number): Bytes {
  if (!isWholeNumber(value, 0, U32_MAX)) throw new SecretError('bad-input', 'u32');
  return Uint8Array.of(...word(value));
}

export function u64be(value: number): Bytes {
  if (!isWholeNumber(value, 0, Number.MAX_SAFE_INTEGER)) throw new SecretError('bad-input', 'u64');
  return Uint8Array.of(...word(Math.floor(value / 2 ** 32)), ...word(value % 2 ** 32));
}

/** Reads a byte format from its start; `kind` is the kind of the errors it throws. */
export class Reader {
  #at = 0;

  constructor(
    private readonly bytes: Uint8Array,
    private readonly kind: SecretErrorKind = 'bad-roster',
  ) {}

  get remaining(): number {
    return this.bytes.length - this.#at;
  }

  take(count: number): Bytes {
    return new Uint8Array(this.view(count));
  }

  /** The next bytes, not copied: a secret read this way is gone once the source is wiped. */
  view(count: number): Uint8Array {
    if (count > this.remaining) throw new SecretError(this.kind, 'truncated');
    this.#at += count;
    return this.bytes.subarray(this.#at - count, this.#at);
  }

  u8(): number {
    return this.take(1)[0]!;
  }

  u16(): number {
    const [high, low] = this.take(2);
    return high! * 0x100 + low!;
  }

  u32(): number {
    const [a, b, c, d] = this.take(4);
    return a! * 0x1000000 + ((b! << 16) | (c! << 8) | d!);
  }

  u64(): number {
    const eight = new Reader(this.take(8), this.kind);
    const value = eight.u32() * 2 ** 32 + eight.u32();
    if (value > Number.MAX_SAFE_INTEGER) throw new SecretError(this.kind, 'u64 out of range');
    return value;
  }

  str(): string {
    return utf8Strict(this.take(this.u16()), this.kind);
  }

  end(): void {
    if (this.remaining > 0) throw new SecretError(this.kind, 'trailing bytes');
  }
}
