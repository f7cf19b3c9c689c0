// Codes that people read, write down and type: Crockford's base32, which has no letters that look like others.
import type { Bytes } from './bytes';

const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

/**
 * Gives the first `length` characters of the code, most significant bit first; `bytes` must hold enough bits for them.
 */
export function toBase32(bytes: Uint8Array, length: number): string {
  let code = '';
  for (let bit = 0; code.length < length; bit += 5) {
    const at = bit >> 3;
    const word = (bytes[at]! << 8) | (bytes[at + 1] ?? 0);
    code += ALPHABET[(word >> (11 - (bit & 7))) & 31]!;
  }
  return code;
}

/** Normalises a typed code: upper case, no separators, and digits in place of letters that look like them. */
export const foldBase32 = (typed: string): string =>
  typed.toUpperCase().replace(/[\s-]/g, '').replace(/[IL]/g, '1').replace(/O/g, '0');

/**
 * Decodes a normalised code; null when it has a character outside the alphabet. Leftover bits stand at the top of the
 * last byte.
 */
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

/** Splits a code into groups of four, which are easier to read and compare. */
export const inGroups = (code: string): string => code.match(/.{1,4}/g)?.join('-') ?? '';
