// Codes that people read, write down and type: Crockford's base32, which has no letters that look like others.
import type { Bytes } from './bytes';

const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

/** The first `length` characters, most significant bit first; the bytes must fill them. */
export function toBase32(bytes: Uint8Array, length: number): string {
  let code = '';
  for (let bit = 0; code.length < length; bit += 5) {
    const at = bit >> 3;
    const word = (bytes[at]! << 8) | (bytes[at + 1] ?? 0);
    code += ALPHABET[(word >> (11 - (bit & 7))) & 31]!;
  }
  return code;
}

/** Undoes what people do to a code: case, separators, and letters that look like digits. */
export const foldBase32 = (typed: string): string =>
  typed.toUpperCase().replace(/[\s-]/g, '').replace(/[IL]/g, '1').replace(/O/g, '0');

/** Null for a foreign character. Bits that do not fill the last byte stand at its top. */
export function fromBase32(folded: string): Bytes | null {
  const bytes = new Uint8Array(Math.ceil((folded.length * 5) / 8));
  for (let i = 0; i < folded.length; i++) {
    const value = ALPHABET.indexOf(folded[i]!);
    if (value < 0) return null;
    const bit = i * 5;
    const word = value << (11 - (bit & 7));
    bytes[bit >> 3]! |= word >> 8;
    if (word & 0xff) bytes[(bit >> 3) + 1]! |= word & 0xff;
  }
  return bytes;
}

/** Groups of four, easier to read and compare. */
export const inGroups = (code: string): string => code.match(/.{1,4}/g)?.join('-') ?? '';
